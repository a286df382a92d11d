/*
 * Drives a file system across a message channel, with the client's proxy at one port and the
 * handlers at the other. `openProject` puts the far side into a worker thread with a real folder,
 * which a test can also terminate to lose the connection. `serve` keeps it in this thread, with
 * handlers that the test makes up, to get failures, delays and gaps on demand. Two tests replace
 * one end by a bare channel server or client, to send what the proper end would not. Effects are
 * often read back from the disk, past the bridge, so that a wrong answer can't vouch for itself.
 */
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { isNotFoundError } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { createChannelClient, createChannelServer, wrapMessagePort } from '@zorlen/rpc';
import type { WatchEvent } from '@zorlen/types';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { applyChangesetToProvider } from '../changes/changeset.ts';
import { NodeFsProvider } from '../disk/provider.ts';
import { withCheckedWriteApplicationState } from '../errors.ts';
import { fill, temporaryFolder, textOf } from '../fixtures/folders.ts';
import type { FileSystemBridgeHandlers } from './calls.ts';
import { fileSystemBridgeActivity } from './client/activity.ts';
import { watchByChangeSets } from './client/event-channel.ts';
import { createFileSystemBridgeProxy } from './client/proxy.ts';
import { serveRuntimeFileSystem } from './host/serve.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue()); // it tells of lost connections
afterEach(() => vi.restoreAllMocks());

/** A project that another thread holds, and that thread. */
async function openProject(entries: Parameters<typeof fill>[1]) {
  const root = await temporaryFolder();
  await fill(root, entries);
  const { port1, port2 } = new MessageChannel();
  // A port can't be copied to the thread, so it has to be in the transfer list as well as in the
  // data. This thread can't use it afterwards.
  const thread = new Worker(new URL('fixtures/project-thread.ts', import.meta.url), {
    workerData: { port: port2, root, directory: await temporaryFolder() },
    transferList: [port2],
  });
  const bridge = createFileSystemBridgeProxy({ port: wrapMessagePort(port1) });
  // Registered before the wait for `ready`, so that the thread ends even when the bridge never
  // gets that far.
  onTestFinished(async () => {
    bridge.dispose();
    await thread.terminate();
  });
  await bridge.ready;
  return { root, thread, bridge };
}

/** Handlers that are served in this very thread. */
function serve(handlers: FileSystemBridgeHandlers) {
  // Returns without waiting for `ready`, so a test can look at the bridge before the hello has
  // arrived. `farPort` lets it cut the connection from the other end.
  const { port1, port2 } = new MessageChannel();
  const server = serveRuntimeFileSystem(handlers, wrapMessagePort(port2));
  const bridge = createFileSystemBridgeProxy({ port: wrapMessagePort(port1) });
  onTestFinished(() => bridge.dispose());
  return { bridge, server, farPort: port2 };
}

test('another thread reads, searches and changes a project', async () => {
  // The file in `.git` contains the searched word too, but must turn up in no listing, search or
  // check below.
  const { root, bridge } = await openProject({
    'src/bracket.kcl': 'width = 40\nheight = 2\n',
    'src/lattice.kcl': 'Width = 7',
    '.git/config': 'width = secret',
  });
  expect(bridge.hello.payload).toMatchObject({ state: 'ready', watchable: true, hashable: true });

  expect(await bridge.readFile('src/lattice.kcl', 'utf8')).toBe('Width = 7');
  expect(await bridge.readFile('src/lattice.kcl')).toEqual(new TextEncoder().encode('Width = 7'));
  expect(await bridge.readdir('')).toEqual(['src']);
  expect(await bridge.exists('.git/config')).toBe(false);
  expect(await bridge.stat('src')).toMatchObject({ type: 'dir' });
  // The answers keep the order of the paths, with null for a missing file instead of a failure of
  // the whole call.
  expect(await bridge.readMany(['src/lattice.kcl', 'none'])).toEqual([
    expect.any(Uint8Array),
    null,
  ]);
  // The pattern hides `lattice.kcl`. The size is that of two lines of 11 bytes each, line breaks
  // included.
  expect(await bridge.statTree('', { excludedNames: ['lat*'] })).toMatchObject([
    { path: 'src', type: 'dir' },
    { path: 'src/bracket.kcl', type: 'file', size: 22 },
  ]);
  // Excluding a folder excludes what lies in it too.
  expect(await bridge.statTree('', { excludedNames: ['src'] })).toEqual([]);
  // Skips "wi" and takes the next three bytes of "width".
  const range = bridge.readFileStream('src/bracket.kcl', { position: 2, length: 3 });
  expect(await new Response(range).text()).toBe('dth');

  expect(await bridge.glob('**/*.kcl')).toEqual(['src/bracket.kcl', 'src/lattice.kcl']);
  // The search ignores case, so "Width" is found too. With one line of context, the first match
  // has a line after it but none before, and the other stands alone in its file.
  const { matches, ...summary } = await bridge.grep('width', { path: 'src', context: 1 });
  expect(matches).toEqual([
    {
      path: 'src/bracket.kcl',
      line: 1,
      column: 1,
      text: 'width = 40',
      before: [],
      after: ['height = 2'],
    },
    { path: 'src/lattice.kcl', line: 1, column: 1, text: 'Width = 7', before: [], after: [] },
  ]);
  expect(summary).toEqual({ filesSearched: 2, filesSkipped: 0, truncated: false });
  // A search has to start at a folder: a file is refused rather than searched by itself, and a
  // missing path is an error rather than an empty result.
  for (const [path, code] of [
    ['src/lattice.kcl', 'ENOTDIR'],
    ['none', 'ENOENT'],
  ] as const) {
    await expect(bridge.grep('width', { path })).rejects.toMatchObject({ code });
  }

  await bridge.mkdir('out/parts', { recursive: true });
  await bridge.writeFile('out/a.txt', 'one');
  await bridge.rename('out/a.txt', 'out/b.txt');
  expect(await textOf(root, 'out/b.txt')).toBe('one');

  // The error has crossed the channel, and must still be recognised as "not found" and name the
  // path that was asked for.
  const missing: unknown = await bridge.readFile('src/none.kcl').catch((error: unknown) => error);
  expect(missing).toMatchObject({ message: expect.stringContaining('src/none.kcl') });
  expect(isNotFoundError(missing)).toBe(true);
});

test('a stream gives the bytes of one state of a file, or fails', async () => {
  // Large enough that the first read doesn't exhaust the stream. With all bytes already at this
  // side, the second read below would have nothing to fail on.
  const size = 300 * 1024;
  const { bridge } = await openProject({ a: 'a'.repeat(size) });
  expect(await new Response(bridge.readFileStream('a')).text()).toHaveLength(size);
  const reader = bridge.readFileStream('a').getReader();
  await reader.read();
  // The file changes between two reads. Going on would join bytes of the old state with bytes of
  // the new one, so the stream fails instead.
  await bridge.writeFile('a', 'b'.repeat(size));
  await expect(reader.read()).rejects.toMatchObject({ code: 'ESTALE' });
});

test('a writer keeps its bytes, unless it gives them away', async () => {
  const { root, bridge } = await openProject({});
  const crossings = vi.fn();
  // `subscribe` is called right away. What it returns, the step that unsubscribes, is what runs
  // when the test has finished.
  onTestFinished(
    fileSystemBridgeActivity.subscribe((event) => event.kind === 'write' && crossings(event)),
  );
  const bytes = new TextEncoder().encode('abc');
  await bridge.writeFile('kept', bytes);
  expect(bytes).toHaveLength(3);
  await bridge.writeFile('given', bytes, { transfer: 'owned' });
  // Transferring detaches the buffer, which leaves the writer's array with length 0.
  expect(bytes).toHaveLength(0);
  expect([await textOf(root, 'kept'), await textOf(root, 'given')]).toEqual(['abc', 'abc']);
  // The given bytes are still reported as 3, although their array is empty by the time this is
  // checked.
  expect(crossings.mock.calls).toMatchObject([
    [{ method: 'writeFile', payloads: [['kept', 3]], isHandedOver: false }],
    [{ method: 'writeFile', payloads: [['given', 3]], isHandedOver: true }],
  ]);
});

test('changes are checked and applied at the far side, which tells what became of each', async () => {
  const { root, bridge } = await openProject({ a: 'old', 'qiv.json': '{}' });
  // The file holds "old", not "older", so the write must be refused, and the conflict brings along
  // the bytes that were found.
  const preconditions = [{ path: 'a', expected: new TextEncoder().encode('older') }];
  const data = new TextEncoder().encode('new');
  expect(await bridge.writeFileChecked({ path: 'a', data, preconditions })).toMatchObject({
    status: 'conflict',
    conflicts: [{ path: 'a', actual: new TextEncoder().encode('old') }],
  });
  // Neither the data nor the expected bytes were given away, so the caller can try again with the
  // same arrays. `data` is indeed used once more below.
  expect([data.length, preconditions[0]!.expected.length]).toEqual([3, 5]);

  // Text, bytes, a stream and a blob each have to get across. The last entry insists on creating
  // `a`, which exists, so it fails alone: 4 applied, 1 failed, and the receipt is still returned
  // rather than thrown.
  const receipt = await bridge.apply({
    entries: [
      { op: 'write', path: 'text', data: 'x' },
      { op: 'write', path: 'bytes', data },
      { op: 'write', path: 'stream', data: new Blob(['abc']).stream() },
      { op: 'write', path: 'blob', data: new Blob(['abcd']) },
      { op: 'write', path: 'a', data: 'x', create: true },
    ],
  });
  expect(receipt).toMatchObject({ state: 'partially-applied', applied: 4, failed: 1 });
  // The error within the receipt arrives as a real Error with its code, not as a plain object.
  expect(receipt.entries.at(-1)!.error).toBeInstanceOf(Error);
  expect(receipt.entries.at(-1)!.error).toMatchObject({ code: 'EEXIST' });
  expect(await Promise.all(['bytes', 'stream', 'blob'].map((path) => textOf(root, path)))).toEqual([
    'new',
    'abc',
    'abcd',
  ]);

  // Such a source has an id and a size but no bytes that could be sent, so the whole call is
  // rejected instead of noting a failed entry.
  const largeObject = {
    op: 'write',
    path: 'big.step',
    data: { oid: 'f'.repeat(64), size: 9 },
  } as const;
  await expect(bridge.apply({ entries: [largeObject] })).rejects.toMatchObject({
    code: 'EINVAL',
    message: 'big.step: a large-object source cannot cross the filesystem bridge.',
  });
  // The signal is aborted before the call, which must fail with its reason even though there is
  // nothing to apply.
  const signal = AbortSignal.abort(new Error('enough'));
  await expect(bridge.apply({ entries: [], signal })).rejects.toThrow('enough');
});

test('files are appended to and written together, and a failure is no success', async () => {
  const { root, bridge } = await openProject({ log: 'one\n', 'taken/a': '' });
  await bridge.appendFile('log', 'two\n');
  await bridge.appendFile('new', new TextEncoder().encode('first'));
  // The number is the length the file must have: "one" and "two" with their line breaks make 8
  // bytes. After this append it has 14, so the same 8 is stale further down and nothing is
  // written.
  await bridge.appendFileFenced('log', 'three\n', 8);
  // 0 also fits a file that doesn't exist yet.
  await bridge.appendFileFenced('other', 'first', 0);
  await expect(bridge.appendFileFenced('log', 'late\n', 8)).rejects.toMatchObject({
    code: 'ESTALE',
    applicationState: 'known-not-applied',
  });
  const texts = ['log', 'new', 'other'].map((path) => textOf(root, path));
  expect(await Promise.all(texts)).toEqual(['one\ntwo\nthree\n', 'first', 'first']);

  await bridge.writeFiles({ b: { content: 'b' }, 'c/d': { content: new Uint8Array([100]) } });
  expect([await textOf(root, 'b'), await textOf(root, 'c/d')]).toEqual(['b', 'd']);
  // `taken` is a folder and can't be written as a file. By then `e` may have been written or not,
  // hence "potentially-applied".
  const halfTaken = { taken: { content: 'x' }, e: { content: 'e' } };
  await expect(bridge.writeFiles(halfTaken)).rejects.toMatchObject({
    code: 'EISDIR',
    applicationState: 'potentially-applied',
  });
  // An entry without content refuses the call before anything is written, so the valid `f` doesn't
  // appear either.
  await expect(bridge.writeFiles({ f: { content: 'f' }, g: {} })).rejects.toThrow('g');
  expect(await bridge.exists('f')).toBe(false);
});

test('a stream is written through the view of a project, and refused where it may not write', async () => {
  const { root, bridge } = await openProject({ 'a.txt': 'old' });
  const part = new TextEncoder().encode('new');
  const streamOf = (parts: Uint8Array[]) => ReadableStream.from(parts);
  // The same array goes out twice. If the first passage took its buffer away, the second would add
  // nothing.
  await bridge.writeFileStream('a.txt', streamOf([part, part]));
  expect(await textOf(root, 'a.txt')).toBe('newnew');
  expect(part.byteLength).toBe(3); // whoever writes keeps its bytes
  // A write to a hidden path is refused openly, whereas asking whether such a path exists just
  // gets false.
  const refused = bridge.writeFileStream('.git/config', streamOf([part]));
  await expect(refused).rejects.toMatchObject({ code: 'EACCES' });
});

test('a new project folder appears with all of its files or not at all', async () => {
  const { root, bridge } = await openProject({ 'old/a': 'a' });
  const directory = {
    providerBasePath: 'parts/bracket',
    files: { 'src/a.kcl': { content: 'width = 1' } },
    manifest: new TextEncoder().encode('{}'),
  };
  await bridge.commitPendingProjectDirectory(directory);
  expect(await textOf(root, 'parts/bracket/src/a.kcl')).toBe('width = 1');
  // The manifest is passed apart from the files, and lands as `qiv.json` in the new folder.
  expect(await textOf(root, 'parts/bracket/qiv.json')).toBe('{}');

  // A name of 300 characters is longer than common file systems allow, so this commit fails over
  // one file while the other is fine.
  const nameless = { ...directory.files, ['x'.repeat(300)]: { content: '' } };
  // In turn: the folder exists already, a file stands where a folder above it is needed, and a
  // file can't be created.
  for (const [refused, code] of [
    [{ ...directory, providerBasePath: 'old' }, 'EEXIST'],
    [{ ...directory, providerBasePath: 'old/a/b' }, 'ENOTDIR'],
    [{ ...directory, providerBasePath: 'new/parts/bracket', files: nameless }, 'ENAMETOOLONG'],
  ] as const) {
    await expect(bridge.commitPendingProjectDirectory(refused)).rejects.toMatchObject({
      code,
      applicationState: 'known-not-applied',
    });
  }
  // No `new` is left behind by the third attempt, and `old` still has its one file.
  expect([await readdir(root), await readdir(join(root, 'old'))]).toEqual([
    ['old', 'parts'],
    ['a'],
  ]);
});

test('a new project folder joins what others put into the folders above it meanwhile', async () => {
  const root = await temporaryFolder();
  const files = new NodeFsProvider(root);
  // No handler for the whole commit is served, so it has to come about through these three calls.
  const { bridge } = serve({
    readFile: files.readFile.bind(files),
    apply: (changeset) => applyChangesetToProvider(files, changeset),
    // Plays the others: whenever a path is missing, it is created with a file in it just before
    // the answer "missing" goes out. The commit therefore acts on an answer that is already
    // outdated.
    async exists(path) {
      const found = await files.exists(path);
      if (!found) await fill(root, { [`${path}/theirs`]: '' });
      return found;
    },
  });
  await bridge.commitPendingProjectDirectory({
    providerBasePath: 'parts/left/bracket',
    files: {},
    manifest: new TextEncoder().encode('{}'),
  });
  // Both files are there, so the commit neither failed over the folder that had appeared nor
  // replaced it.
  expect(await readdir(root, { recursive: true })).toEqual(
    expect.arrayContaining(['parts/left/theirs', 'parts/left/bracket/qiv.json']),
  );
  // Nothing that the commit may have needed on its way is left beside `parts`.
  expect(await readdir(root)).toEqual(['parts']);
});

test('a failed change tells whether it may have landed', async () => {
  const refused = withCheckedWriteApplicationState(new Error('no'), 'known-not-applied');
  const { bridge, farPort } = serve({
    // The far side knows that nothing was changed, and that knowledge has to survive the crossing
    // together with the message.
    deleteFileChecked: () => Promise.reject(refused),
    // Never settles, so closing the port is what ends the call. This side then can't know how far
    // the write got, and must not claim that nothing happened.
    writeFileChecked: () => new Promise(() => undefined),
  });
  const change = { path: 'a', preconditions: [{ path: 'a', expected: null }] };
  await expect(bridge.deleteFileChecked(change)).rejects.toMatchObject({
    message: 'no',
    applicationState: 'known-not-applied',
  });
  const write = bridge.writeFileChecked({ ...change, data: new Uint8Array() });
  farPort.close();
  await expect(write).rejects.toMatchObject({
    code: 'CHANNEL_CLOSED',
    applicationState: 'potentially-applied',
  });
});

test('watches of all forms hear of changes, and of the loss of the far side', async () => {
  const { root, thread, bridge } = await openProject({ 'src/a': '1' });
  const heard: WatchEvent[] = [];
  const others = vi.fn();
  const request = { paths: ['src'] };
  const watches = [
    watchByChangeSets(bridge.eventChannel, request, (event) => heard.push(event)),
    bridge.watchReady(request, others),
    bridge.watchChangeSets(request, others),
  ];
  // A change made before the watches are in place might go unheard.
  await Promise.all(watches.map(({ ready }) => ready));
  await fill(root, { 'src/a': '2' });
  const change = { type: 'change', path: 'src/a', kind: 'file' };
  await eventually(() => {
    // This form passes on plain events without `kind`. The two others share one mock and are told
    // apart by what they deliver: an event with `kind`, or a set with a `generation`.
    expect(heard).toContainEqual({ type: 'change', path: 'src/a' });
    expect(others).toHaveBeenCalledWith(change);
    expect(others).toHaveBeenCalledWith(expect.objectContaining({ generation: 1 }));
  });

  await thread.terminate();
  // Changes may be missed from now on, so the last event is a reset, which tells the listener that
  // what it knows may be outdated.
  await eventually(() => expect(heard.at(-1)).toEqual({ type: 'reset' }));
  await expect(bridge.readdir('')).rejects.toMatchObject({ code: 'CHANNEL_CLOSED' });
});

test('a far side that stood still for minutes answers afterwards', async () => {
  // Has to come before `serve`, so that timers set by either end are the fake ones.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { bridge } = serve({ readdir: async () => ['plate.scad'] });
  await bridge.ready;
  vi.advanceTimersByTime(10 * 60_000); // at one go, so that no sign of life arrives meanwhile
  expect(await bridge.readdir('')).toEqual(['plate.scad']);
});

// One below and one above the expected 11: a newer far side is refused just like an older one.
test.each([10, 12])('a far side of version %d is refused', async (protocolVersion) => {
  const { port1, port2 } = new MessageChannel();
  const call = vi.fn();
  createChannelServer({
    port: wrapMessagePort(port2),
    sessionKey: 'other',
    hello: { protocolVersion, state: 'ready' },
    impl: { call },
  });
  const bridge = createFileSystemBridgeProxy({ port: wrapMessagePort(port1) });
  // Made before the hello has arrived. It is held back until the version is known, so it fails
  // with the connection and never reaches the far side.
  const early = bridge.readdir('');
  await expect(bridge.ready).rejects.toThrow(
    `Filesystem bridge protocol version mismatch: expected 11, received ${protocolVersion}.`,
  );
  await expect(early).rejects.toMatchObject({ code: 'CHANNEL_CLOSED' });
  expect(call).not.toHaveBeenCalled();
});

test('the hello tells when there are no files to serve', async () => {
  const root = await temporaryFolder();
  const files = new NodeFsProvider(root);
  // The folder goes away after the provider was made but before it is served. The bridge still
  // gets ready, and the hello carries the reason.
  await rm(root, { recursive: true });
  const gone = serve(files).bridge;
  await gone.ready;
  expect(gone.hello.payload).toMatchObject({ state: 'unavailable', error: { code: 'ENOENT' } });

  // Without any handlers the connection works all the same: the hello says so, and each call is
  // answered as unsupported.
  const { bridge } = serve({});
  expect(() => bridge.hello).toThrow('has not said hello');
  await bridge.ready;
  expect(bridge.hello.payload).toMatchObject({ state: 'unrooted' });
  await expect(bridge.readFile('a')).rejects.toMatchObject({ code: 'ENOTSUP' });
});

test('the far side runs nothing but the calls of the protocol, and checks what they are given', async () => {
  const dispose = vi.fn();
  const { port1, port2 } = new MessageChannel();
  // `dispose` is a function of the served object but no call of the protocol, so a client must not
  // be able to run it by name.
  const handlers = { dispose, readdir: async () => ['a'], apply: vi.fn() };
  serveRuntimeFileSystem(handlers, wrapMessagePort(port2));
  // A bare client sends any name and any arguments, without the proxy in between.
  const client = createChannelClient({ port: wrapMessagePort(port1) });
  onTestFinished(() => client.close());
  // `constructor` is inherited by every plain object, and `stat` belongs to the protocol but has
  // no handler here. All three get the same answer.
  for (const name of ['dispose', 'constructor', 'stat']) {
    const error = { code: 'ENOTSUP', message: `This file system offers no "${name}".` };
    expect(await client.call(name, ['a'])).toMatchObject({ status: 'failed', error });
  }
  const badEntry = { op: 'write', path: 'a', data: { not: 'bytes' } };
  // No arguments at all, a changeset without entries, data of a wrong kind, and a pattern of 1001
  // characters. These reject the call, while an unknown name is answered with a failed status.
  for (const [name, args] of [
    ['apply', undefined],
    ['apply', [{}]],
    ['apply', [{ entries: [badEntry] }]],
    ['glob', ['*'.repeat(1001)]],
  ] as const) {
    const refusal = { code: 'WIRE_VALIDATION_FAILED' };
    await expect(client.call(name, args)).rejects.toMatchObject(refusal);
  }
  // The refusals before haven't ended the connection: a proper call on it still works.
  expect(await client.call('readdir', [''])).toEqual({ status: 'done', value: ['a'] });
  expect([dispose.mock.calls, handlers.apply.mock.calls]).toEqual([[], []]);
});

test('a long call reports its progress, and ends at both sides when it is aborted', async () => {
  // Hands the far side's signal to the test, and tells that the call has begun there.
  const started = Promise.withResolvers<AbortSignal>();
  const { bridge, server } = serve({
    readMany: (_paths, { signal, onProgress } = {}) => {
      onProgress!({ done: 1, total: 2, bytes: 3 });
      started.resolve(signal!);
      return new Promise(() => undefined);
    },
  });
  const onProgress = vi.fn();
  const controller = new AbortController();
  const read = bridge.readMany(['a', 'b'], { signal: controller.signal, onProgress });
  // Aborting before this could end the call while it is still on its way, and would show nothing
  // about one that is running.
  const farSignal = await started.promise;
  await eventually(() =>
    expect(onProgress.mock.calls).toEqual([[{ done: 1, total: 2, bytes: 3 }]]),
  );
  controller.abort(new Error('enough'));
  await expect(read).rejects.toThrow('enough');
  // This side fails at once with the reason it was given, whereas the abort still has to travel,
  // hence the repeated look.
  await eventually(() => expect(farSignal.aborted).toBe(true));

  server.dispose();
  await expect(bridge.readMany([])).rejects.toMatchObject({ code: 'CHANNEL_CLOSED' });
});
