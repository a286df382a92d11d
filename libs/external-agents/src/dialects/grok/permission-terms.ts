/*
 * Works out how long an answer to a permission request will last. The location is resolved and the
 * file read before the terms are returned, so the handle can later compare against that state;
 * without a handle the terms stay empty.
 */
import type { PermissionOption, RequestPermissionRequest } from '@agentclientprotocol/sdk';
import type { AskingTurn, PermissionTerms } from '../dialect.ts';
import { preparePermissionHandle, resolveLocation } from './permission-file.ts';

/** Grok keeps lasting answers in its permission file. Where that can't be read, nobody knows how long they last. */
export async function grokPermissionTerms(
  { toolCall }: RequestPermissionRequest,
  { cwd, signal }: AskingTurn,
): Promise<PermissionTerms> {
  const location = await resolveLocation(cwd, process.env, signal);
  const handle = location && (await preparePermissionHandle(location, signal));
  if (!handle) return {};
  // Both must match; an `allow_always` option with another id gets no scope and no name.
  const isLasting = ({ kind, optionId }: PermissionOption) =>
    kind === 'allow_always' && optionId === 'always-allow';
  return {
    readback: { readback: 'permission-file' },
    scopeOf: (option) => (isLasting(option) ? 'persistent' : undefined),
    // The new name speaks of a command, so it is used only for calls that execute one.
    nameOf: (option) =>
      toolCall.kind === 'execute' && isLasting(option) ? 'Allow this command in future' : undefined,
    handle,
  };
}
