/*
 * Drives the runner client over a real MessageChannel, with the test itself playing the geometry
 * host at the other port. What the client posts gathers in `frames`, and the host's answers are
 * posted by hand, so a test sets the order of events, results, failures and the loss of the
 * connection.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createGeometryRunnerClient } from './geometry-runner-client.ts';

function connect() {
  const { port1, port2 } = new MessageChannel();
  const frames: unknown[] = [];
  port2.addEventListener('message', ({ data }) => frames.push(data));
  // A port with listeners added by `addEventListener` delivers nothing until it is started, so
  // `frames` would stay empty without this.
  port2.start();
  const onFileProgress = vi.fn();
  const client = createGeometryRunnerClient(port1, { onFileProgress });
  onTestFinished(async () => {
    await client.close();
    port2.close();
  });
  return { client, host: port2, frames, onFileProgress };
}

test('gives the result of a run, and tells of it on the way', async () => {
  const { client, host, frames, onFileProgress } = connect();
  const events: string[] = [];
  for (const type of ['test-start', 'file-progress', 'file-complete', 'run-complete']) {
    client.on(type, () => events.push(type));
  }
  const running = client.run({ files: ['a.ts'] });
  // The second call throws on the spot instead of giving a rejected promise, hence the wrapping
  // function. It posts no frame either: the two awaited below are the first run and the cancel.
  expect(() => client.run({ files: ['a.ts'] })).toThrow('is closed or already running');
  client.abort('Enough.');
  await eventually(() => expect(frames).toHaveLength(2));
  expect(frames[1]).toEqual({ type: 'cancel', reason: 'Enough.' });
  for (const type of ['test-start', 'file-progress']) {
    host.postMessage({ type: 'event', event: { type } }, []);
  }
  host.postMessage({ type: 'result', result: { files: [{ file: 'a.ts' }] } }, []);
  expect(await running).toEqual({ files: [{ file: 'a.ts' }] });
  // 'file-progress' is missing because it goes to the callback alone, and 'file-complete' is made
  // from the result's one file.
  expect(events).toEqual(['test-start', 'file-complete', 'run-complete']);
  expect(onFileProgress).toHaveBeenCalledTimes(1);
});

test('a failure of the process has its code, and a run ends with its connection', async () => {
  const { client, host } = connect();
  const failing = client.run({ files: ['a.ts'] });
  const transport = { code: 'GEOMETRY_HOST_HANGS' };
  host.postMessage({ type: 'error', message: 'It hangs.', transport }, []);
  await expect(failing).rejects.toMatchObject({ message: 'It hangs.', ...transport, transport });

  // The rejected run has freed the client, so the same connection takes another.
  const cut = client.run({ files: ['a.ts'] });
  host.close();
  await expect(cut).rejects.toThrow('connection closed before the Metrova suite completed');
  expect(() => client.run({ files: ['a.ts'] })).toThrow('is closed');
});
