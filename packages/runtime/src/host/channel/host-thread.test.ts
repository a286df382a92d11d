/*
 * Runs a host in a real worker thread over a real temporary folder, to check what one process with
 * one event loop can't show: edits that arrive by the file watch, native work that blocks the
 * host's thread, and a crash. startThread builds the whole chain and removes it after the test.
 * The tests then act as a client would, and wait for events or poll wherever the other thread has
 * its own pace.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { NodeFsProvider, serveRuntimeFileSystem } from '@zorlen/filesystem';
import { wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRuntimeClient } from '../../client/create-runtime-client.ts';
import { createChannelTransport } from '../../client/transports/channel-transport.ts';
import { documentAbortBytes } from '../../contracts/document-abort.ts';
import type { HostThreadData } from '../fixtures/host-thread.ts';

/** A host in its own thread, which reaches a real folder over the file-system bridge. */
async function startThread(text: string) {
  const folder = await mkdtemp(join(tmpdir(), 'qiv-host-'));
  await writeFile(join(folder, 'a.txt'), text);
  // Carries the file system only; the calls of the protocol have a channel of their own below.
  const files = new MessageChannel();
  const server = serveRuntimeFileSystem(new NodeFsProvider(folder), wrapMessagePort(files.port1));

  const { port1, port2: port } = new MessageChannel();
  const workerData: HostThreadData = { port };
  // A port can't be cloned, so it must be in the transfer list as well as in the data. With
  // `stderr` set, the thread's output is not piped to that of the test by itself but can be read
  // from the worker.
  const worker = new Worker(new URL('../fixtures/host-thread.ts', import.meta.url), {
    workerData,
    transferList: [port as never],
    stderr: true,
  });
  const client = createRuntimeClient({
    transport: createChannelTransport({
      port: wrapMessagePort(port1),
      label: 'test:thread',
      memoryHandle: {
        signalBuffer: new SharedArrayBuffer(documentAbortBytes),
        fileSystemPort: files.port2,
      },
      release: () => void worker.terminate(),
    }),
  });
  // From the client inwards: the folder goes last, when neither the thread nor the file server
  // uses it any more.
  onTestFinished(async () => {
    await client.terminate();
    await worker.terminate();
    server.dispose();
    await rm(folder, { recursive: true });
  });
  const errors: string[] = [];
  worker.stderr.setEncoding('utf8').on('data', (text: string) => errors.push(text));
  return { client, folder, logged: () => errors.join('') };
}

const source = { path: 'a.txt' };
const shown = (id: string) => ({ rendering: { artifact: { content: `<svg id="${id}"/>` } } });

test('a host in a thread follows edits of a real folder', async () => {
  const { client, folder } = await startThread('first');
  const document = client.open({ source });
  const view = document.view();
  expect(await view.read()).toMatchObject(shown('first'));
  await writeFile(join(folder, 'a.txt'), 'second');
  // The watch reports the edit at some later time, so the view is read until it shows it.
  await expect.poll(() => view.read()).toMatchObject(shown('second'));
  await writeFile(join(folder, 'a.txt'), 'third');
  await document.update({}); // who can't wait for the watch
  expect(await view.read()).toMatchObject(shown('third'));
});

test('native work that reads no messages ends when nobody wants it any more', async () => {
  const { client } = await startThread('text');
  // Connected before the clock is faked, so that starting the thread does not depend on timers
  // that stand still.
  await client.connect();
  // The host has its own time, and may take as much as it needs.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const passDeadline = async (result: Promise<unknown>) => {
    // The expectation is attached before the time moves, so the rejection finds its handler.
    // Advancing by 1000 reaches the limit of 1000 that is set before each use.
    const late = expect(result).rejects.toMatchObject({ code: 'OPERATION_TIMEOUT' });
    vi.advanceTimersByTime(1000);
    client.setOperationTimeout(0);
    await late;
  };
  client.setOperationTimeout(1000);
  // Listens before the document is opened, or the event could be missed. Only when work has begun
  // may the deadline pass.
  const begun = new Promise((resolve) => client.on('state', resolve));
  const endless = client.open({ source, parameters: { endless: true } });
  await begun;
  await passDeadline(endless.evaluation());

  const document = client.open({ source });
  await document.evaluation();
  client.setOperationTimeout(1000);
  const view = document.view({ options: { endless: true } });
  await passDeadline(view.read());
  // Can be answered only if the endless rendering has ended, since it kept the host's thread from
  // reading messages.
  await view.update({ options: {} });
  expect(await view.read()).toMatchObject(shown('text'));

  client.setOperationTimeout(0);
  const begins = () => new Promise((resolve) => client.on('state', resolve));
  const busy = begins();
  // Not awaited, as the next update is what has to end it; no deadline takes part this time.
  void document.update({ parameters: { endless: true } });
  await busy;
  await document.update({ parameters: {} });
  expect(await view.read()).toMatchObject(shown('text'));
});

test('an error that escapes ends the host, which says why', async () => {
  const { client, logged } = await startThread('text');
  const document = client.open({ source, parameters: { crash: true } });
  await expect(document.evaluation()).rejects.toMatchObject({
    code: 'RUNTIME_TERMINATED',
    message: expect.stringContaining('worker-uncaught: '),
  });
  // The log comes by another way than the rejection, so it is polled for. `[^]*` also matches line
  // breaks and so reaches from the message into the stack.
  await expect.poll(logged).toMatch(/uncaught exception: .*JSON[^]*at .*host-thread\.ts/);
});
