/*
 * Drives a whole host through message channels and checks what its client gets back: answers,
 * refusals, logs, spans and operation records. Tests of the protocol itself use the bare channel
 * from connect, where they can send calls in an order of their own, such as describe before
 * initialize. The others take a real client from startHost. The small plug-ins in between exist to
 * make one effect visible, such as a slow evaluation or log data that no message can carry.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { createChannelClient, wrapMessagePort, type ChannelClient } from '@zorlen/rpc';
import { expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import type { TelemetrySpan } from '../../contracts/document-protocol/notifications.ts';
import {
  runtimeDocumentProtocolSchemas,
  type RuntimeDocumentProtocol,
} from '../../contracts/document-protocol/protocol.ts';
import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';
import type { KernelOperations } from '../../contracts/kernel.ts';
import { adaptInlineFileSystem, MemoryFileSystem } from '../../memory-file-system/index.ts';
import {
  defineKernel,
  defineMiddlewareV2,
  defineTranscoder,
} from '../../plugins/capability-factories.ts';
import { BoxKernel } from '../fixtures/box-kernel.ts';
import { MemoryCompute } from '../fixtures/memory-compute.ts';
import { startHost } from '../fixtures/start-host.ts';
import { createDocumentWorkerDispatcher, type DispatcherOptions } from './dispatcher.ts';

/** The bare channel of a host, for what no client does. */
function connect(options: Partial<DispatcherOptions> = {}) {
  // Both ends live in this process: port1 serves the host, port2 the client.
  const { port1, port2 } = new MessageChannel();
  const files = new MemoryFileSystem();
  const dispatcher = createDocumentWorkerDispatcher({
    port: wrapMessagePort(port1),
    runtime: { kernels: [new BoxKernel().registration] },
    // The default reads the same files that connect returns, so a test may write to them after
    // connecting. Options are spread behind it, so a test can put its own file system or runtime
    // in its place.
    openFileSystem: () => adaptInlineFileSystem(files),
    ...options,
  });
  const protocolSchemas = runtimeDocumentProtocolSchemas;
  const channel: ChannelClient<RuntimeDocumentProtocol> = createChannelClient({
    port: wrapMessagePort(port2),
    protocolSchemas,
  });
  onTestFinished(() => channel.close());
  return { channel, dispatcher, files };
}

/**
 * Has no config, which suits a runtime that is given as a plain object without a schema.
 */
const plain = { config: undefined };

test('a host is initialised once, and again after a failure', async () => {
  const configSchema = z.object({ kernels: z.literal('box') });
  const runtime = { kernels: [new BoxKernel().registration] };
  const { channel } = connect({ runtime: { configSchema, createRuntime: () => runtime } });
  const describe = () =>
    channel.call('describe', { operationId: 'd', file: { path: '', filename: 'a.box' } });
  // Before any initialisation a call is refused with a code, rather than kept waiting for one.
  await expect(describe()).rejects.toMatchObject({ code: 'RUNTIME_NOT_INITIALIZED' });
  // The empty object lacks `kernels`, so the schema refuses it. The host must stay free for
  // another attempt, which follows.
  await expect(channel.call('initialize', { config: {} })).rejects.toMatchObject({
    code: 'RUNTIME_CONFIG_INVALID',
  });

  // Not awaited yet, so that the next call arrives behind it without waiting for its answer.
  const first = channel.call('initialize', { config: { kernels: 'box' } });
  const again = expect.objectContaining({ code: 'RUNTIME_ALREADY_INITIALIZED' });
  // `plain` would fail the schema too, yet the expected code is that of a second initialisation:
  // this check comes before the one of the config.
  await expect(channel.call('initialize', plain)).rejects.toEqual(again);
  expect(await first).toMatchObject({
    capabilities: { registrations: [{ kind: 'kernel', extensions: ['box'] }] },
    observation: ['off', 'facts'],
  });
  await expect(channel.call('initialize', plain)).rejects.toEqual(again);
});

test('an error that escapes fails the initialisation that runs, and only that', async () => {
  let openings = 0;
  const { channel, dispatcher, files } = connect({
    async openFileSystem() {
      openings += 1;
      // The first opening never settles, so its initialisation can end only by the error that is
      // handed to takeError. The second opening works as usual.
      if (openings === 1) await new Promise(() => undefined);
      return adaptInlineFileSystem(files);
    },
  });
  // Nothing is being initialised yet, so nobody answers for the error and the caller has to deal
  // with it.
  expect(dispatcher.takeError(new Error('before'))).toBe(false);
  const failing = channel.call('initialize', plain);
  // Waits until the host is really opening its files; an error handed over earlier might find no
  // initialisation to fail.
  await expect.poll(() => openings).toBe(1);
  expect(dispatcher.takeError(new Error('a timer of a plug-in'))).toBe(true);
  await expect(failing).rejects.toThrow('a timer of a plug-in');
  // The failed attempt must leave nothing behind that blocks the next one.
  expect(await channel.call('initialize', plain)).toMatchObject({ capabilities: {} });
});

test('a host whose result store ends badly lets go of everything else', async () => {
  const compute = new MemoryCompute();
  const disposed: string[] = [];
  const { channel } = connect({
    startCompute: (worker) => ({
      ...compute.start(worker),
      // Replaces only the end of the compute; everything else of it still works, so the host
      // starts normally.
      dispose: () => Promise.reject(new Error('the store is gone')),
    }),
    openFileSystem: () => ({
      ...adaptInlineFileSystem(new MemoryFileSystem()),
      dispose: () => void disposed.push('files'),
    }),
  });
  await channel.call('initialize', plain);
  // Both calls have to resolve although the store rejects, and the list below shows that two
  // disposals at once let go of the files a single time.
  await Promise.all([channel.call('dispose', undefined), channel.call('dispose', undefined)]);
  expect(disposed).toEqual(['files']);
});

test.each([
  [undefined, 'off'],
  ['off', 'off'],
  ['durable', 'on'], // in memory, where there is no store
] as const)('a client that asks for %s reuse of results has it %s', async (mode, status) => {
  const seen: string[] = [];
  // Notes the status that a plug-in sees while it describes, as the answer of the call does not
  // show it.
  const noting = defineMiddlewareV2({
    id: 'noting',
    name: 'Noting',
    async wrapDescribe(input, handler, { compute }) {
      seen.push(compute.status);
      return handler(input);
    },
  });
  const { channel, files } = connect({
    runtime: { kernels: [new BoxKernel().registration], middleware: [noting()] },
  });
  await files.writeFile('a.box', '1');
  // Without a mode this stays undefined and the spread below adds no key, so the request has no
  // memoryHandle at all instead of one that is undefined.
  const memoryHandle = mode && { computeBindingMode: mode };
  await channel.call('initialize', { config: undefined, ...(memoryHandle && { memoryHandle }) });
  const file = { path: '', filename: 'a.box' };
  await channel.call('describe', { operationId: 'd', file });
  expect(seen).toEqual([status]);
});

test('a snapshot has the sources of a model, and the host goes on with its own', async () => {
  const { client } = await startHost({
    files: { 'a.box': '1 + side.txt', 'side.txt': '2', 'notes.md': 'n', 'other.txt': '' },
  });
  const source = { path: 'a.box' };
  // `notes.md` comes in because it is asked for, `side.txt` because `a.box` names it. `no.md` does
  // not exist and is left out without failing the snapshot, as is `other.txt`, which nobody
  // mentions.
  const snapshot = () => client.snapshotSource({ source, additionalPaths: ['notes.md', 'no.md'] });
  const first = await snapshot();
  expect(first).toMatchObject({
    success: true,
    data: {
      files: [
        { path: 'a.box', sha256: expect.stringMatching(/^sha256:/) },
        { path: 'side.txt', content: new TextEncoder().encode('2') },
        { path: 'notes.md' },
      ],
    },
    sourceRevision: { entry: 'a.box' },
  });
  // Had the first snapshot given away the worker's own buffers, the second could not have the same
  // contents.
  expect(await snapshot()).toEqual(first);
});

const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/**
 * Upper-cases each file and appends the mark: "a" becomes "A!" with the default, and the name `a`
 * becomes `a.loud`.
 */
const upperCase = defineTranscoder({
  id: 'upper-case',
  edges: [{ from: 'txt', to: 'loud', optionsSchema: z.object({ mark: z.string().default('!') }) }],
  transcode: async ({ files, options }) => ({
    success: true,
    data: files.map(({ name, bytes }) => ({
      name: `${name}.loud`,
      mimeType: 'text/plain',
      bytes: new TextEncoder().encode(textOf(bytes).toUpperCase() + (options?.['mark'] as string)),
    })),
    issues: [],
  }),
});

test('files are transcoded, and exports end in a format that only a transcoder has', async () => {
  const { client } = await startHost({
    files: { 'a.box': '1' },
    runtime: { transcoders: [upperCase()] },
  });
  const bytes = new TextEncoder().encode('a');
  const files = [{ name: 'a', mimeType: 'text/plain', bytes }];
  const transcoded = await client.transcode({ from: 'txt', to: 'loud', files });
  expect(transcoded.success && textOf(transcoded.data[0]!.bytes)).toBe('A!');
  // A pair of formats without a transcoder is answered with an issue; the call does not reject.
  expect(await client.transcode({ from: 'txt', to: 'pdf', files })).toMatchObject({
    issues: [{ message: 'No loaded transcoder for txt → pdf.' }],
  });

  const document = client.open({ source: { path: 'a.box' } });
  // Two steps in one export: the kernel's text is made first, then the transcoder turns it into
  // "WIDTH 1" and adds the "?" from the options.
  const exported = await document.export('loud', { options: { mark: '?' } });
  expect(exported.success && textOf(exported.files[0]!.bytes)).toBe('WIDTH 1?');
  // The misspelt `marks` is refused, though a plain z.object would strip it silently and fall back
  // to the default mark.
  expect(await document.export('loud', { options: { marks: '?' } })).toMatchObject({
    issues: [{ code: 'TRANSCODER_OPTIONS_INVALID' }],
  });
});

const observedMiddleware = defineMiddlewareV2({
  id: 'slow',
  name: 'Slow',
  async wrapEvaluate(input, handler) {
    // Long enough for the middleware to show up as the slowest in the record of the evaluation.
    await wait(20);
    return handler(input);
  },
});

test('what was observed of an operation follows its answer', async () => {
  const runtime = { middleware: [observedMiddleware()], transcoders: [upperCase()] };
  const { client } = await startHost({ files: { 'a.box': '1' }, runtime });
  client.observe('facts');
  const records: object[] = [];
  client.on('operation', (record) => records.push(record));
  const source = { path: 'a.box' };
  const document = client.open({ source });
  await document.view().read();
  await document.export('loud');
  await client.describe({ source });
  await document.update({ parameters: { scale: 2 } });
  // Records come after the answers, so they are polled for. The first read makes two (evaluate,
  // render), export and describe one each, and the update two more for the view that is still
  // open: 2 + 1 + 1 + 2 = 6.
  await expect.poll(() => records).toHaveLength(6);
  // What the records share; the first evaluation overrides `cold`, as it alone finds a fresh
  // worker.
  const worker = { cold: false, reuse: 'off', execution: expect.any(Number), realm: 'utility' };
  const middleware = { slowestId: 'slow', slowest: expect.any(Number), ran: ['slow'] };
  // The update sets `scale`, the one declared parameter, so one is modified and none is unknown.
  const parameters = { declared: 1, modified: 1, unknown: 0 };
  expect(records).toMatchObject([
    { operation: 'evaluate', worker: { ...worker, cold: true, middleware } },
    { operation: 'render', worker },
    { operation: 'export', worker: { ...worker, plugin: 'upper-case' } },
    { operation: 'describe', worker: { phases: { extractingParams: expect.any(Number) } } },
    { operation: 'evaluate', worker: { ...worker, parameters } },
    { operation: 'render', worker },
  ]);
});

const talkativeKernel = defineKernel({
  id: 'talkative',
  extensions: ['log'],
  version: '1',
  views: {},
  exports: {},
  operations: async () =>
    ({
      // Logs as soon as it is initialised, and has only the operations that this test reaches,
      // hence the casts below.
      initialize(_, { logger }) {
        logger.warn('first', { data: { part: 1 } });
        // A function can not be cloned into a message, so this entry shows that the text arrives
        // even when its data can't.
        logger.log('second', { data: { callback() {} } });
      },
      // Fails without throwing, which the span below has to report as the outcome "issue".
      describe: () => ({ success: false, issues: [] }),
    }) as Partial<KernelOperations> as KernelOperations,
});

test('logs and spans reach the client, also when their data can not be sent', async () => {
  const { channel } = connect({ runtime: { kernels: [talkativeKernel()] } });
  const entries: WorkerLogEntry[] = [];
  const spans: TelemetrySpan[] = [];
  channel.onNotify('log', (batch) => entries.push(...batch.entries));
  channel.onNotify('telemetry', (batch) => spans.push(...batch.spans));
  const memoryHandle = { devtoolsTelemetry: true };
  await channel.call('initialize', { config: undefined, memoryHandle });
  const file = { path: '', filename: 'a.log' };
  await channel.call('describe', { operationId: 'd', file });
  // The log is flushed before this is answered, so the entries can be checked below without
  // polling.
  await channel.call('dispose', undefined);

  const messages = entries.map(({ level, message }) => `${level}: ${message}`);
  // `logger.log` arrives with the level "info". The host may log entries of its own, so only these
  // two are required.
  expect(messages).toEqual(expect.arrayContaining(['warn: first', 'info: second']));
  const root = spans.find(({ name }) => name === 'describe')!;
  expect(root.attributes).toMatchObject({ 'operation.id': 'd', 'operation.outcome': 'issue' });
  expect(spans.find(({ name }) => name === 'kernel.select')?.parentId).toBe(root.id);
  // The channel is still open after the disposal, but the session takes no more work.
  await expect(channel.call('describe', { operationId: 'd', file })).rejects.toThrow(
    'Runtime worker is closing',
  );
});
