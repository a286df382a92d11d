/*
 * Runs real threads from a fixture module, whose workerData picks the behaviour, and checks how a
 * task ends: by an answer, an error, silence or an abort.
 */
import { expect, test } from 'vitest';
import type { HostThread } from './host-threads.ts';
import { runThreadTask } from './thread-tasks.ts';

const entry = new URL('fixtures/task-thread.ts', import.meta.url);

test('a thread may ask before it answers', async () => {
  const hear = (message: unknown, thread: HostThread) => {
    // A string is the thread's question. It gets 21, and returning undefined keeps the task open
    // until the object with 42 arrives.
    if (typeof message !== 'string') return message;
    thread.postMessage(21, []);
    return undefined;
  };
  expect(await runThreadTask(entry, { workerData: 'double', hear })).toEqual({ doubled: 42 });
});

test('a task fails with its thread, and when that has nothing to say', async () => {
  const hear = () => undefined;
  const failing = runThreadTask(entry, { workerData: 'fail', hear });
  await expect(failing).rejects.toThrow('The model is broken');
  const silent = runThreadTask(entry, { workerData: 'nothing', hear });
  await expect(silent).rejects.toThrow('ended before it had answered');
});

test('an abort ends a thread that waits for nothing', async () => {
  const controller = new AbortController();
  let ended: Promise<unknown> | undefined;
  const looping = runThreadTask(entry, {
    workerData: 'loop',
    signal: controller.signal,
    hear(_message, thread) {
      // The task rejects without waiting for the thread to stop, so the test keeps this promise
      // and awaits it to see that the thread really ends.
      ended = thread.ended;
      controller.abort(new Error('Nobody waits'));
    },
  });
  await expect(looping).rejects.toThrow('Nobody waits');
  await ended;
});
