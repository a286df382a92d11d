/*
 * Answers requests to read or change permission modes. An untyped request is first turned into a
 * checked operation, then its project has to be trusted, and only then does it reach the store. A
 * request that fails either check is logged and refused. A failure in the store is logged with its
 * message, while the caller gets a general error that carries the cause.
 */
import { isChatId } from '@zorlen/agent-host/contract';
import { messageOf } from '@zorlen/core';
import { realPathOf } from '@zorlen/filesystem/location';
import type { HostServices, PermissionsPart } from '../../parts.ts';
import { isPermissionMode, type PermissionMode, type PermissionStore } from './permission-store.ts';

/**
 * The fields tell the operations apart further down: only the two that set a mode carry one, and
 * only those about a chat carry a projectRoot.
 */
export type PermissionOperation =
  | { readonly operation: 'default-mode' }
  | { readonly operation: 'set-default-mode'; readonly mode: PermissionMode }
  | ({ readonly operation: 'chat-mode' | 'seed-chat' | 'remove-chat' } & ChatPlace)
  | ({ readonly operation: 'set-chat-mode'; readonly mode: PermissionMode } & ChatPlace);

interface ChatPlace {
  readonly projectRoot: string;
  readonly chatId: string;
}

export interface PermissionHostOptions extends Pick<HostServices, 'isTrustedRoot' | 'log'> {
  readonly store: PermissionStore;
  /** Told of each chat that the person has deleted. */
  readonly chatRemoved?: (root: string, chatId: string) => void;
}

/** Lets pages see and change what the agent may do without asking. */
export function createPermissionHost(options: PermissionHostOptions): PermissionsPart {
  const { store, isTrustedRoot, log, chatRemoved } = options;
  return {
    async answer(request) {
      const operation = permissionOperationOf(request);
      if (!operation || !mayApply(operation, isTrustedRoot)) {
        // Logs the name from the raw request, because there is no parsed operation when the fields
        // were wrong.
        log('permissions.refused', { operation: request.operation }, 'warn');
        throw new Error('The permission request was refused.');
      }
      const { operation: name } = operation;
      try {
        const mode = await apply(store, operation);
        // Only operations that bring a mode are logged as changes, so reading, seeding and
        // removing leave no such entry.
        if ('mode' in operation) log('permissions.mode-changed', { operation: name, mode });
        // Told after the store has removed the chat, and with the real path, the same form that
        // the store was given.
        if (name === 'remove-chat')
          chatRemoved?.(realPathOf(operation.projectRoot), operation.chatId);
        return { mode };
      } catch (cause) {
        log('permissions.failed', { operation: name, message: messageOf(cause) }, 'warn');
        throw new Error('Qiv could not save the permission setting.', { cause });
      }
    },
  };
}

/** Returns nothing when a field that the operation needs is missing or wrong. */
export function permissionOperationOf(
  request: Readonly<Record<string, unknown>>,
): PermissionOperation | undefined {
  // The result is built anew from checked fields, so whatever else the request held goes no
  // further.
  const { operation, projectRoot, chatId, mode } = request;
  if (operation === 'default-mode') return { operation };
  if (operation === 'set-default-mode') {
    return isPermissionMode(mode) ? { operation, mode } : undefined;
  }
  // Node's file functions reject a path with a null character, so it is turned away here together
  // with empty ones.
  const isPath =
    typeof projectRoot === 'string' && projectRoot !== '' && !projectRoot.includes('\0');
  if (!isPath || !isChatId(chatId)) return undefined;
  switch (operation) {
    case 'chat-mode':
    case 'seed-chat':
    case 'remove-chat':
      return { operation, projectRoot, chatId };
    case 'set-chat-mode':
      return isPermissionMode(mode) ? { operation, projectRoot, chatId, mode } : undefined;
    default:
      return undefined;
  }
}

/** The chats of a project that is no longer trusted can still be forgotten. */
function mayApply(
  operation: PermissionOperation,
  isTrustedRoot: PermissionHostOptions['isTrustedRoot'],
): boolean {
  // The default mode belongs to no project, so there is no root whose trust could be asked about.
  if (!('projectRoot' in operation) || operation.operation === 'remove-chat') return true;
  // Trust is judged by the real path, so a link counts as the folder it leads to.
  return isTrustedRoot(realPathOf(operation.projectRoot));
}

/**
 * Expects an operation that was already checked, since it asks nothing about trust itself. The
 * result is the mode that the store returns, also after a removal.
 */
export function apply(
  store: PermissionStore,
  operation: PermissionOperation,
): Promise<PermissionMode> {
  if (operation.operation === 'default-mode') return store.defaultMode();
  if (operation.operation === 'set-default-mode') return store.setDefaultMode(operation.mode);
  const { chatId } = operation;
  // Resolved as in the trust check, so that the store works on the folder that was judged, and a
  // link shares the modes of its target.
  const root = realPathOf(operation.projectRoot);
  // Has no default case: under strict checks, a new operation in the union fails to compile until
  // it is handled here.
  switch (operation.operation) {
    case 'chat-mode':
      return store.modeOf(root, chatId);
    case 'seed-chat':
      return store.seed(root, chatId);
    case 'remove-chat':
      return store.remove(root, chatId);
    case 'set-chat-mode':
      return store.setChatMode(root, chatId, operation.mode);
  }
}
