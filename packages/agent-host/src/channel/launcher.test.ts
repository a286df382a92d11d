/*
 * Runs real launchers on a temporary project folder, with a played engine in place of a model, and
 * checks who may write a chat, what is refused and what survives a killed host. `openProject`
 * makes the folder and lists its lock files; `launch` puts a launcher on it. Two launches on the
 * same root act as two hosts that share only the disk, so they meet through the lock and the log.
 * A turn stays open until the test answers it or its host ends.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { chatFiles } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import type { AttachDetails } from '../contract/channel.ts';
import { chatFolderOf } from '../store/chat-folder.ts';
import { createNodeChatStore } from '../store/chat-store.ts';
import { createMemoryPlacement } from '../testing/memory-placement.ts';
import { createPlayedEngine } from '../testing/played-engine.ts';
import { AgentLauncher, type AgentLauncherOptions } from './launcher.ts';

const refused = (code: string) => ({ status: 'refused', effect: 'not-applied', code });

async function openProject() {
  // The system's temporary folder can be a symlink, as on macOS, so the real path is used
  // throughout.
  const root = await realpath(await mkdtemp(join(tmpdir(), 'qiv-launcher-')));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const locks = async () =>
    (await readdir(root, { recursive: true })).filter((path) => path.endsWith('.lock'));
  return { root, locks };
}

function launch(root: string, options: Partial<AgentLauncherOptions> = {}) {
  const engine = createPlayedEngine();
  const files = new NodeFsProvider(root);
  const store = createNodeChatStore({
    workspaceRoot: root,
    watch: (request, handler) => files.watch(request, handler),
  });
  const launcher = new AgentLauncher({ store, engines: { qiv: engine }, ...options });
  // Vitest runs these hooks in reverse order, so the launcher lets go of its files before the
  // folder from `openProject` is removed. A test may have closed the launcher already: `close`
  // then returns the same promise.
  onTestFinished(async () => {
    await launcher.close();
    await files.dispose();
  });
  // The payload comes last, so a test can replace even the chat's id with something invalid. Each
  // call has a new command id and doesn't count as a repeat.
  const send = (type: string, payload: object) =>
    launcher.execute({
      type,
      commandId: randomUuid(),
      payload: { chatId: 'c1', runId: 'run-1', ...payload },
    });
  return {
    launcher,
    engine,
    send,
    start: (more: object = {}) =>
      send('start', {
        message: { id: 'm1', role: 'user', content: 'Thicker.' },
        trigger: 'submit',
        configuration: { model: { modelId: 'm', providerKind: 'anthropic' } },
        ...more,
      }),
    attach: async () => (await send('attach', {})).details as AttachDetails,
    // The command may be answered before the engine gets its turn, so this tries until there is
    // one.
    turn: () => eventually(() => engine.turns[0] ?? expect.unreachable()),
  };
}

test('a chat is written by one host at a time, and read by all', async () => {
  const { root, locks } = await openProject();
  const first = launch(root);
  const second = launch(root);
  expect(await second.attach()).toEqual({ takeover: false, endCursor: 0, role: 'reader' });
  expect(await first.start()).toMatchObject({ status: 'applied', effect: 'durable' });
  const turn = await first.turn();
  await writeFile(join(chatFolderOf(root, 'c1'), chatFiles.record), '{"title":"Wider"}');
  expect(await first.launcher.workingChats()).toEqual(['Wider']);
  expect(await second.launcher.workingChats()).toEqual([]);

  // The refused start must leave nothing behind in `second`: the same launcher reads the chat
  // next, and writes it once `first` is closed.
  expect(await second.start()).toMatchObject(refused('WRITER_LOCKED'));
  const seen: string[] = [];
  const leaving = new AbortController();
  const following = (async () => {
    // `second` has no writer for this chat, so it reads the stored log while `first` writes it.
    // `catchUp` carries the cursor from answer to answer, so five types in `seen` also mean that
    // none came twice.
    const request = { chatId: 'c1', cursor: 0, limit: 2 };
    for await (const answer of second.launcher.catchUp(request, leaving.signal)) {
      if (answer.status === 'batch') seen.push(...answer.events.map(({ type }) => type));
    }
  })();
  await turn.answer('Done.');
  await eventually(() => expect(seen).toHaveLength(5));
  // At the end of the log `catchUp` waits for more, so `following` would never settle without
  // this.
  leaving.abort();
  await following;
  expect(await second.attach()).toMatchObject({
    snapshot: { runId: 'run-1', turnId: 'm1', state: 'completed', messages: [{}, {}] },
    takeover: false,
    endCursor: 5,
  });

  await first.launcher.close();
  expect(await locks()).toEqual([]);
  expect(await second.start({ runId: 'run-2' })).toMatchObject({ status: 'applied' });
});

test('leaves no lock behind a refused command', async () => {
  const { root, locks } = await openProject();
  const { send, start, launcher } = launch(root);
  expect(await start({ trigger: 7 })).toMatchObject(refused('COMMAND_UNREADABLE'));
  // No retry is needed here: `execute` closes the log it opened for a look before it answers.
  expect(await locks()).toEqual([]);
  expect(await send('cancel', {})).toMatchObject(refused('NO_RUN_ADMITTED'));
  // The id names a folder, so it is checked before anything is opened, even for a command that
  // only reads.
  for (const chatId of ['..', 'a/b', 7]) {
    expect(await send('attach', { chatId })).toMatchObject(refused('STORAGE_PATH_INVALID'));
  }
  await launcher.close();
  expect(await locks()).toEqual([]);
  expect(await start()).toMatchObject(refused('HOST_CLOSED'));
});

test('starts nothing new while the project closes or without an account', async () => {
  const { root } = await openProject();
  let isOpen = false;
  // `admitting` is asked again for each new run, so changing `isOpen` affects a launcher that
  // already exists.
  const closing = launch(root, { admitting: () => isOpen });
  expect(await closing.start()).toMatchObject(refused('HOST_CLOSED'));
  isOpen = true;
  expect(await closing.start()).toMatchObject({ status: 'applied' });
  await closing.launcher.close();

  const unpaired = launch(root, { isPaired: () => false });
  expect(await unpaired.start({ runId: 'run-2' })).toMatchObject(refused('HOST_NOT_PAIRED'));
  // A resume names no engine. The launcher looks up the current run in the log, and since `run-1`
  // isn't external, it needs the account too.
  expect(await unpaired.send('resume', {})).toMatchObject(refused('HOST_NOT_PAIRED'));
  expect(await unpaired.attach()).toMatchObject({ snapshot: { runId: 'run-1' } });
});

test('a run whose host was killed is told of, and goes on', async () => {
  const { root } = await openProject();
  const program = join(import.meta.dirname, 'fixtures/endless-run.ts');
  const killed = spawn(process.execPath, [program, root], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void killed.kill('SIGKILL'));
  // The resume below has to meet the other process's lock, so its first output is awaited.
  await once(killed.stdout, 'data');
  const { attach, send, turn } = launch(root);
  expect(await send('resume', {})).toMatchObject(refused('WRITER_LOCKED'));

  killed.kill('SIGKILL');
  // The lock's owner must be gone before the next attach, or the run could still count as
  // somebody's.
  await once(killed, 'close');
  expect(await attach()).toMatchObject({ takeover: true, snapshot: { state: 'running' } });
  expect(await send('resume', {})).toMatchObject({ status: 'applied', effect: 'durable' });
  // This engine never saw the first attempt, so its first turn is already the second one of the
  // run.
  expect(await turn()).toMatchObject({ mode: 'continue', key: { attempt: 2 } });
  expect(await attach()).toMatchObject({ takeover: false, role: 'leader' });
});

test('a chat that cannot be opened keeps no files held, neither its own nor those of others', async () => {
  const { root } = await openProject();
  const placement = createMemoryPlacement();
  const logOf = (chatId: string) => join(chatFolderOf(root, chatId), chatFiles.log);
  const killed = launch(root, { placement });
  for (const [place, chatId] of ['broken', 'whole'].entries()) {
    // Has to be set before the start, so that this turn's completion fails and its files stay held
    // after the host is closed.
    placement.answerNext('complete', new Error('Killed.'));
    await killed.start({ chatId, runId: `run of ${chatId}` });
    const turn = await eventually(() => killed.engine.turns[place] ?? expect.unreachable());
    await turn.answer('Done.');
  }
  await eventually(() => expect(placement.requests).toContain('complete run of whole:1'));
  await killed.launcher.close();
  expect(placement.held).toHaveLength(2);
  // A folder in place of the log makes each attempt to open this chat fail, while `whole` stays
  // readable.
  await rm(logOf('broken'));
  await mkdir(logOf('broken'));

  // `broken` is saved without its chat at the third failed try. The pauses before it are 10 and 40
  // milliseconds; with the default they would be 1 and 4 seconds, too long for this test.
  launch(root, { placement, delays: { heldRetry: 10 } });
  await eventually(() => expect(placement.held).toEqual([]));
  expect(await readFile(logOf('whole'), 'utf8')).toContain('"turn.finalized"');

  // This turn is held only after the launcher has listed the held ones, so it can be settled only
  // through the stream of releases that `letGo` feeds.
  const key = { chatId: 'lost', turnId: 'm1', runId: 'run of another', attempt: 1 };
  await placement.admit({ requestId: 'a', key });
  placement.letGo(key);
  await eventually(() => expect(placement.held).toEqual([]));
});
