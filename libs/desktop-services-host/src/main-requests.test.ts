/*
 * Tests the requests that the services process sends to main, with main played by the test: posted
 * frames are collected, and answers are handed in through take under the id of their request. Port
 * requests reject on refusal, timeout or exit, while the preparation of a kernel has no time limit
 * and reports most failures as a result. The timers are faked, so that ten seconds or an hour pass
 * at once.
 */
import type { ServicesToMainFrame } from '@zorlen/services-frames';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createConnection } from './fixtures/connection.ts';
import { MainRequests } from './main-requests.ts';

// Only these two are replaced, so the message ports of the connections still work in real time.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

function openRequests() {
  const frames: ServicesToMainFrame[] = [];
  const requests = new MainRequests((frame) => void frames.push(frame));
  // Reads the newest frame, so it must be called before another one is posted.
  const lastId = () => (frames.at(-1) as { requestId: string }).requestId;
  return { frames, requests, lastId };
}

test('gets ports, and lets go of kernel hosts', async () => {
  const { frames, requests, lastId } = openRequests();
  const { hostEnd } = createConnection();
  const leased = requests.requestRuntimePort('/p');
  // The frame is posted during the call itself, so its id is known before the lease is awaited.
  const requestId = lastId();
  expect(frames).toEqual([{ type: 'runtime-port', requestId, workspaceRoot: '/p' }]);
  requests.take({ type: 'runtime-port-answer', requestId }, hostEnd);
  const { port, release, subscribeHostExit } = await leased;
  expect(port).toBe(hostEnd);
  release();
  expect(frames.at(-1)).toEqual({ type: 'runtime-port-release', requestId });
  const exit = { exitCode: 134, released: false, stderrTail: 'heap out of memory' };
  // The exit comes after the release under the same id, so a released lease must still be known.
  requests.take({ type: 'runtime-port-exit', requestId, exit }, undefined);
  // Subscribed after the exit was taken: a late subscriber is told as well.
  expect(await new Promise(subscribeHostExit)).toEqual(exit);

  const geometry = requests.requestGeometryPort('/p');
  requests.take({ type: 'geometry-port-answer', requestId: lastId() }, hostEnd);
  // A geometry request gives the bare port, without the release and exit of a runtime lease.
  expect(await geometry).toBe(hostEnd);

  const caughtUp = requests.caughtUp();
  requests.take({ type: 'caught-up', requestId: lastId() }, undefined);
  await caughtUp;
});

test('gives up after 10 seconds, and closes a port that comes later', async () => {
  const { frames, requests, lastId } = openRequests();
  // The handlers are attached before time moves on. Otherwise the rejections during the advance
  // would count as unhandled.
  const runtime = requests.requestRuntimePort('/p').catch((error: unknown) => error);
  const geometry = requests.requestGeometryPort('/p').catch((error: unknown) => error);
  const geometryId = lastId();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await runtime).toMatchObject({
    code: 'TIMEOUT',
    message: 'Main did not answer the desktop runtime-port request within 10 seconds.',
  });
  expect(await geometry).toEqual(
    new Error('Main did not answer the geometry-runner port request within 10 seconds.'),
  );
  // Giving up on a runtime port also posts a release, so main can let go of a host it may still be
  // starting. A geometry port has no such frame.
  expect(frames.map(({ type }) => type)).toEqual([
    'runtime-port',
    'geometry-port',
    'runtime-port-release',
  ]);
  const { hostEnd, closed } = createConnection();
  // Uses the id saved earlier, because the newest frame is now the release. Nobody waits for this
  // port any more, so it must be closed, which the next line awaits.
  requests.take({ type: 'geometry-port-answer', requestId: geometryId }, hostEnd);
  await closed;
});

test('a refusal settles whatever was asked', async () => {
  const { requests, lastId } = openRequests();
  const refuse = () =>
    requests.take({ type: 'request-refused', requestId: lastId(), message: 'No.' }, undefined);
  for (const request of [
    requests.requestRuntimePort.bind(requests),
    requests.requestGeometryPort.bind(requests),
  ]) {
    // The expectation is set up before the refusal, so the rejection finds a handler.
    const refused = expect(request('/p')).rejects.toThrow('No.');
    refuse();
    await refused;
  }
  const preparation = requests.prepareNativeKernel({ kernel: 'k' });
  refuse();
  // Here a refusal resolves to a failed result with the message of main, where the port requests
  // above reject.
  expect(await preparation).toEqual({
    status: 'failed',
    kernel: 'k',
    code: 'PREPARE_KERNEL_FAILED',
    message: 'No.',
  });
});

test('waits for a kernel as long as its caller wants', async () => {
  const { frames, requests, lastId } = openRequests();
  const onProgress = vi.fn();
  const preparation = requests.prepareNativeKernel({ kernel: 'k' }, { onProgress });
  const requestId = lastId();
  // An hour, far beyond the 10 seconds of a port request, and the preparation is still waiting.
  await vi.advanceTimersByTimeAsync(3_600_000);
  requests.take({ type: 'native-kernel-prepare-progress', requestId, progress: 0.5 }, undefined);
  requests.take(
    { type: 'native-kernel-prepared', requestId, status: 'ready', kernel: 'k' },
    undefined,
  );
  expect(await preparation).toEqual({ status: 'ready', kernel: 'k' });
  expect(onProgress.mock.calls).toEqual([[0.5]]);

  // Aborted before the request is made. The caller gets its answer without one from main.
  const signal = AbortSignal.abort();
  expect(await requests.prepareNativeKernel({ kernel: 'k' }, { signal })).toEqual({
    status: 'cancelled',
    kernel: 'k',
    message:
      'Stopped waiting for k; Qiv keeps downloading it, and the model renders once it is ready.',
  });
  // One frame for each of the two preparations: the aborted one was still sent, and no frame calls
  // it off.
  expect(frames).toHaveLength(2); // main prepares it all the same
});

test('settles everything when the process exits or the parent port is gone', async () => {
  const { requests } = openRequests();
  const runtime = requests.requestRuntimePort('/p').catch((error: Error) => error.message);
  const preparation = requests.prepareNativeKernel({ kernel: 'k' });
  // Nothing was answered yet, so this one call must settle both requests, each in its own manner.
  requests.abandon();
  expect(await runtime).toBe('The services utility exited before main supplied a runtime port.');
  expect(await preparation).toMatchObject({
    status: 'failed',
    kernel: '',
    message: 'The services utility exited before main prepared the kernel.',
  });
  // If the frame can't even be posted, both kinds of request reject with the error of the post,
  // including the kernel's, which otherwise turns failures into results.
  const unheard = new MainRequests(() => {
    throw new Error('closed');
  });
  await expect(unheard.requestRuntimePort('/p')).rejects.toThrow('closed');
  await expect(unheard.prepareNativeKernel({ kernel: 'k' })).rejects.toThrow('closed');
});
