/*
 * Runs the permission store and its host against real files in a temporary folder. Requests go
 * through `ask` to the host, which answers from the store, while some tests call the store
 * directly. Where a test makes a second store on the same folder, that one starts without the
 * folder identities the first holds in memory, so its answers show what reached the disk.
 */
import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createPermissionHost } from './permission-host.ts';
import { createPermissionStore, parseStore } from './permission-store.ts';
import { recordShellCall } from './record-shell-call.ts';

/**
 * The one folder is both the place of the store and the project root. Its real path is taken since
 * the temporary folder may be a link, and the recorded rows name the resolved root.
 */
async function open(text?: string) {
  const directory = await realpath(await mkdtemp(join(tmpdir(), 'qiv-permissions-')));
  onTestFinished(() => rm(directory, { recursive: true }));
  const file = join(directory, 'modes.json');
  if (text !== undefined) await writeFile(file, text);
  const store = createPermissionStore(directory);
  const removed: string[] = [];
  const host = createPermissionHost({
    store,
    chatRemoved: (root, chatId) => removed.push(`${chatId} of ${root}`),
    isTrustedRoot: (root) => root === directory,
    log: () => undefined,
  });
  // The fields in `more` come last and so replace the usual root and chat. The cast lets malformed
  // requests through to the host.
  const ask = (operation: string, more: object = {}) =>
    host.answer({ operation, projectRoot: directory, chatId: 'c', ...more } as never);
  return { directory, file, store, ask, removed };
}

test('each chat has its mode, and others the default', async () => {
  const { ask, directory, removed } = await open();
  expect(await ask('chat-mode')).toEqual({ mode: 'ask' });
  // Seeding writes "ask" down for chat c, so the later change of the default doesn't reach it,
  // while chat "new" has no entry and follows the default.
  expect(await ask('seed-chat')).toEqual({ mode: 'ask' });
  expect(await ask('set-default-mode', { mode: 'bypass' })).toEqual({ mode: 'bypass' });
  expect(await ask('chat-mode')).toEqual({ mode: 'ask' });
  expect(await ask('chat-mode', { chatId: 'new' })).toEqual({ mode: 'bypass' });
  expect(removed).toEqual([]);
  expect(await ask('remove-chat')).toEqual({ mode: 'bypass' });
  expect(removed).toEqual([`c of ${directory}`]);
  const chats = ['a', 'b', 'd'];
  // Each change reads the whole file, edits it and writes it back. Unless they run one after
  // another, the last write would lose the other chats. The default is "bypass" by now, so "ask"
  // can only come from a stored entry.
  await Promise.all(chats.map((chatId) => ask('set-chat-mode', { chatId, mode: 'ask' })));
  const later = createPermissionStore(directory);
  for (const chatId of chats) expect(await later.modeOf(directory, chatId)).toBe('ask');
});

test.each([
  ['set-chat-mode', { mode: 'always' }],
  ['set-chat-mode', {}],
  ['chat-mode', { chatId: '..' }],
  ['chat-mode', { projectRoot: '/elsewhere' }],
  ['chat-mode', { projectRoot: 'a\0' }],
  ['forget-all', {}],
])('refuses %s with %o', async (operation, fields) => {
  const { ask } = await open();
  await expect(ask(operation, fields)).rejects.toThrow('The permission request was refused.');
  // Forgetting a chat is answered even for a root that is refused otherwise, and gives the
  // default.
  expect(await ask('remove-chat', { projectRoot: '/elsewhere' })).toEqual({ mode: 'ask' });
});

test('a chat keeps its mode where its project is renamed, and a copy has the default', async () => {
  const { directory, store } = await open();
  const [first, second, copy] = ['one', 'two', 'copy'].map((name) => join(directory, name));
  await mkdir(first!);
  // This also notes which folder "one" is, by which it is found again after the rename. The
  // default turns to "bypass" next, so an "ask" found later must be the stored one.
  await store.setChatMode(first!, 'c', 'ask');
  await store.setDefaultMode('bypass');
  await mkdir(copy!);
  await rename(first!, second!);
  const later = createPermissionStore(directory);
  // The copy is looked at first, while the entries still stand under "one", to show that it
  // doesn't take them. The next call moves them to "two", which leaves "one" with the default.
  expect(await later.modeOf(copy!, 'c')).toBe('bypass');
  expect(await later.modeOf(second!, 'c')).toBe('ask');
  expect(await later.modeOf(first!, 'c')).toBe('bypass');
});

test('a later folder in the place of a project is asked about, also while Qiv runs', async () => {
  const { directory, store } = await open();
  const root = join(directory, 'one');
  await mkdir(root);
  await store.setChatMode(root, 'c', 'bypass');
  await store.setChatMode(root, 'd', 'ask');
  expect(await createPermissionStore(directory).modeOf(root, 'c')).toBe('bypass');
  await rm(root, { recursive: true });
  await mkdir(root);
  // The "bypass" went with the former folder, so chat c falls back to the default, which is still
  // "ask".
  expect(await createPermissionStore(directory).modeOf(root, 'c')).toBe('ask');
  expect(await store.modeOf(root, 'c')).toBe('ask');
  await store.setDefaultMode('bypass');
  // Stored "ask" entries outlive the change of folder. Had this one been dropped too, chat d would
  // now get "bypass".
  expect(await store.modeOf(root, 'd')).toBe('ask');
});

test('entries that are no modes are left out', () => {
  // Only chat c has a valid mode. "/q" and "/r" keep no entry and are left out whole, and the
  // default "x" becomes "ask".
  const chats = { '/p': { c: 'bypass', d: 7 }, '/q': { e: 'never' }, '/r': 1 };
  const store = parseStore(JSON.stringify({ version: 1, defaultMode: 'x', chats }));
  expect(store).toEqual({
    defaultMode: 'ask',
    chats: new Map([['/p', new Map([['c', 'bypass']])]]),
    folders: new Map(),
  });
});

test('what another version or hand has written isn’t lost', async () => {
  const newer = await open('{"version":2,"defaultMode":"bypass"}');
  // The "bypass" in the file doesn't count, since a store of another version is read as if it were
  // empty.
  expect(await newer.ask('chat-mode')).toEqual({ mode: 'ask' });
  await expect(newer.ask('set-chat-mode', { mode: 'bypass' })).rejects.toThrow('could not save');
  expect(await readFile(newer.file, 'utf8')).toContain('"version":2');

  const broken = await open('{"version":1,');
  expect(await broken.ask('set-chat-mode', { mode: 'bypass' })).toEqual({ mode: 'bypass' });
  // The name of the kept file begins with "modes.json" and goes on, so it sorts second, after the
  // new file.
  const [, kept] = (await readdir(broken.directory)).toSorted();
  expect(await readFile(join(broken.directory, kept!), 'utf8')).toBe('{"version":1,');
});

test('tells who allowed what was run', async () => {
  const { directory, store } = await open();
  const record = (output: object, widened = true) =>
    recordShellCall(store, {
      projectRoot: directory,
      chatId: 'c',
      runId: 'r',
      toolCallId: 't',
      output: { status: 'exited', ...output },
      widened,
    });
  // The mode comes from the approval here. The chat has no entry, so the store would have said
  // "ask".
  await record({ approval: { approvedBy: 'bypass', mode: 'bypass' } });
  const denied = { status: 'not-started', code: 'access-denied' };
  await record(denied);
  // The same denial without a wider request has no decision in its row, as nobody was asked.
  await record(denied, false);
  const lines = (await readFile(join(directory, 'shell-calls.jsonl'), 'utf8')).trim().split('\n');
  const call = {
    event: 'shell-call',
    projectRoot: directory,
    chatId: 'c',
    runId: 'r',
    toolCallId: 't',
  };
  expect(lines.map((line) => JSON.parse(line))).toEqual([
    {
      ...call,
      mode: 'bypass',
      decision: { outcome: 'granted', approvedBy: 'bypass' },
      status: 'exited',
    },
    {
      ...call,
      mode: 'ask',
      decision: { outcome: 'denied', deniedBy: 'person' },
      status: 'not-started',
    },
    { ...call, mode: 'ask', status: 'not-started' },
  ]);
});
