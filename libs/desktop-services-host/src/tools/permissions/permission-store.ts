// How far the agent may go in each chat without asking. It lies outside of all projects, where no agent writes.

import { appendFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue, isPlainRecord } from '@zorlen/core';
import { hasMovedTo, identityAt, isLaterFolder } from './folder-identity.ts';
import { replaceStore, textAt } from './store-file.ts';

/** "ask" has the person approve what needs it, "bypass" runs it without asking. */
export type PermissionMode = 'ask' | 'bypass';

export interface PermissionStore {
  modeOf(root: string, chatId: string): Promise<PermissionMode>;
  setChatMode(root: string, chatId: string, mode: PermissionMode): Promise<PermissionMode>;
  /** Gives a new chat the default of now, so that it keeps it when the default changes. */
  seed(root: string, chatId: string): Promise<PermissionMode>;
  /** Forgets the chat, for which the default holds then. */
  remove(root: string, chatId: string): Promise<PermissionMode>;
  defaultMode(): Promise<PermissionMode>;
  setDefaultMode(mode: PermissionMode): Promise<PermissionMode>;
  /** Keeps a line about what was run. */
  record(row: object): Promise<void>;
}

export interface PermissionModes {
  readonly defaultMode: PermissionMode;
  /** The modes by project folder, then by chat. */
  readonly chats: ReadonlyMap<string, ReadonlyMap<string, PermissionMode>>;
  /** Which folder each project folder was, so that it is known again under another name. */
  readonly folders: ReadonlyMap<string, string>;
}

const storeVersion = 1;
const none: PermissionModes = { defaultMode: 'ask', chats: new Map(), folders: new Map() };

export function isPermissionMode(value: unknown): value is PermissionMode {
  return value === 'ask' || value === 'bypass';
}

export function createPermissionStore(directory: string): PermissionStore {
  const path = join(directory, 'modes.json');
  const inOrder = createSerialQueue();

  const read = async (): Promise<PermissionModes> => {
    const text = await textAt(path);
    try {
      return (text !== undefined && parseStore(text)) || none;
    } catch {
      return none; // then everything is asked for
    }
  };
  /** Which folders the projects were when they were looked at last. */
  const met = new Map<string, string>();
  const write = async (modes: PermissionModes): Promise<PermissionModes> => {
    await replaceStore(
      path,
      storeFields({ ...modes, folders: new Map([...modes.folders, ...met]) }),
    );
    return modes;
  };
  const change = (edit: (modes: PermissionModes) => PermissionModes): Promise<PermissionModes> =>
    inOrder(async () => write(edit(await read())));

  /**
   * Brings along the modes of a project whose folder has another name or place now. Where another one has taken its place, the
   * person has allowed nothing there.
   */
  const meet = (root: string): Promise<void> =>
    inOrder(async () => {
      const folder = await identityAt(root);
      if (folder === undefined || folder === met.get(root)) return;
      met.set(root, folder);
      const modes = await read();
      const chats = new Map(modes.chats);
      if (isLaterFolder(modes.folders.get(root), folder)) {
        const asking = Array.from(chats.get(root) ?? []).filter(([, mode]) => mode === 'ask');
        chats.set(root, new Map(asking));
      }
      for (const [former, known] of modes.folders) {
        const moved = former === root ? undefined : modes.chats.get(former);
        if (!moved || !(await hasMovedTo(root, { root: former, folder: known }))) continue;
        chats.set(root, moved);
        chats.delete(former);
      }
      const isNoted = !chats.has(root) || modes.folders.get(root) === folder;
      if (!isNoted) await write({ ...modes, chats });
    });
  const modeIn = ({ chats, defaultMode }: PermissionModes, root: string, chatId: string) =>
    chats.get(root)?.get(chatId) ?? defaultMode;

  return {
    async modeOf(root, chatId) {
      await meet(root);
      return modeIn(await inOrder(read), root, chatId);
    },
    async setChatMode(root, chatId, mode) {
      await meet(root);
      return modeIn(await change((modes) => withChat(modes, root, chatId, mode)), root, chatId);
    },
    async seed(root, chatId) {
      await meet(root);
      const seeded = await change((modes) =>
        withChat(modes, root, chatId, modeIn(modes, root, chatId)),
      );
      return modeIn(seeded, root, chatId);
    },
    async remove(root, chatId) {
      const isKnown = (await inOrder(read)).chats.get(root)?.has(chatId);
      const modes = isKnown ? await change((all) => withChat(all, root, chatId)) : await read();
      return modes.defaultMode;
    },
    defaultMode: async () => (await inOrder(read)).defaultMode,
    async setDefaultMode(defaultMode) {
      return (await change((modes) => ({ ...modes, defaultMode }))).defaultMode;
    },
    record: (row) =>
      inOrder(async () => {
        await mkdir(directory, { recursive: true });
        const line = `${JSON.stringify(row)}\n`;
        await appendFile(join(directory, 'shell-calls.jsonl'), line, { mode: 0o600 });
      }),
  };
}

/** Returns nothing when another version wrote the text. Fails when the text is no JSON. */
export function parseStore(text: string): PermissionModes | undefined {
  const store: unknown = JSON.parse(text);
  if (!isPlainRecord(store) || store.version !== storeVersion) return undefined;
  const chats = new Map<string, ReadonlyMap<string, PermissionMode>>();
  for (const [root, entries] of Object.entries(isPlainRecord(store.chats) ? store.chats : {})) {
    const modes = Object.entries(isPlainRecord(entries) ? entries : {}).filter(
      (entry): entry is [string, PermissionMode] => isPermissionMode(entry[1]),
    );
    if (modes.length > 0) chats.set(root, new Map(modes));
  }
  const folders = Object.entries(isPlainRecord(store.folders) ? store.folders : {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  const defaultMode = isPermissionMode(store.defaultMode) ? store.defaultMode : 'ask';
  return { defaultMode, chats, folders: new Map(folders) };
}

function storeFields({ defaultMode, chats, folders }: PermissionModes) {
  const entries = Array.from(chats, ([root, modes]) => [root, Object.fromEntries(modes)] as const);
  const known = Array.from(folders).filter(([root]) => chats.has(root));
  return {
    version: storeVersion,
    defaultMode,
    chats: Object.fromEntries(entries),
    folders: Object.fromEntries(known),
  };
}

function withChat(
  modes: PermissionModes,
  root: string,
  chatId: string,
  mode?: PermissionMode,
): PermissionModes {
  const ofRoot = new Map(modes.chats.get(root));
  if (mode) ofRoot.set(chatId, mode);
  else ofRoot.delete(chatId);
  const chats = new Map(modes.chats).set(root, ofRoot);
  if (ofRoot.size === 0) chats.delete(root);
  return { ...modes, chats };
}
