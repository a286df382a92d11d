/*
 * Holds two ways of starting threads to the same behaviour: directly, and through a separate
 * starter thread. A played thread acts out one task per test, and `play` collects its messages.
 * The last test runs a host in a child process with restricted rights, because these can only be
 * set for a whole process.
 */
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { describe, expect, test } from 'vitest';
import { startPlainThread, type HostThreadOptions } from '../../kernel-services/host-threads.ts';
import type { ThreadTask } from './fixtures/played-thread.ts';
import { createThreadStarter } from './thread-starter.ts';

const entry = new URL('fixtures/played-thread.ts', import.meta.url);

// The folder of `programFile` counts as the program, so the entry's path relative to it is just
// "played-thread.ts", which the starter accepts; the "fixtures" above it is not part of that path.
describe.each([
  ['by the thread that asks', startPlainThread],
  ['by a thread of its own', createThreadStarter({ programFile: fileURLToPath(entry) })],
])('a thread started %s', (_, start) => {
  const play = (workerData: ThreadTask, options: HostThreadOptions = {}) => {
    const thread = start(entry, { ...options, workerData });
    const messages: unknown[] = [];
    thread.onMessage((message) => messages.push(message));
    return { ...thread, messages };
  };

  test('takes and gives bytes without copying them, and says its last word before it has ended', async () => {
    const { postMessage, messages, terminate, ended } = play({ do: 'echo' });
    const bytes = new ArrayBuffer(8);
    postMessage(bytes, [bytes]);
    // A transferred buffer is detached on the sender's side, so its length drops from 8 to 0; a
    // copy would have left it at 8.
    expect(bytes.byteLength).toBe(0);
    await expect.poll(() => messages).toEqual([new ArrayBuffer(8)]);
    await terminate();
    expect(await ended).toBeUndefined();

    const brief = play({ do: 'answer and end' });
    expect(await brief.ended).toBeUndefined();
    // `ended` may settle only after the last message was delivered, otherwise some of the 1000
    // would be absent here.
    expect(brief.messages).toHaveLength(1000);
  });

  test('can be ended in an endless loop', async () => {
    const { messages, terminate, ended } = play({ do: 'loop' });
    // Waits until the loop runs, so that `terminate` meets a thread that can't answer messages any
    // more.
    await expect.poll(() => messages).toEqual(['begun']);
    await terminate();
    expect(await ended).toBeUndefined();
  });

  test('fails alone, also when it takes too much memory', async () => {
    // `ended` resolves with the error rather than rejecting, so a failure is checked like any
    // other value.
    expect(await play({ do: 'throw' }).ended).toMatchObject({ message: 'No mesh.' });
    const greedy = play({ do: 'fill memory' }, { heapMegabytes: 20 });
    expect(await greedy.ended).toMatchObject({ code: 'ERR_WORKER_OUT_OF_MEMORY' });
  });

  test('can start others that share its memory', async () => {
    const memory = new SharedArrayBuffer(4);
    const { messages, ended } = play({ do: 'share', memory });
    expect(await ended).toBeUndefined();
    expect([messages, new Int32Array(memory)[0]]).toEqual([['shared'], 2]);
  });
});

test('whoever may start no threads gets those of the program, and no others', () => {
  const host = fileURLToPath(new URL('fixtures/confined-host.ts', import.meta.url));
  const root = fileURLToPath(new URL('../../../../..', import.meta.url));
  // The program lies in "fixtures" here, beside a folder whose name begins alike.
  const readable = ['fixtures', 'fixtures-data', 'start*', 'thread*'].map(
    (name) => `${import.meta.dirname}/${name}`,
  );
  const rights = [`${root}node_modules`, ...readable].map((path) => `--allow-fs-read=${path}`);
  const { stdout, stderr } = spawnSync(
    process.execPath,
    ['--permission', '--allow-worker', '--no-warnings', ...rights, host],
    { encoding: 'utf8' },
  );
  expect([stdout.trim().split('\n'), stderr]).toEqual([
    ['ERR_ACCESS_DENIED', 'begun', 'ended', 'refused', 'refused', 'refused'],
    '',
  ]);
});
