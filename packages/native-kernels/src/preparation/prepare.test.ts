/*
 * Runs whole preparations against temporary stores and checks what callers see: the state that
 * comes back, the progress reports, the folders left in the store and the requests that were made.
 * Bytes come from a seed folder, a local mirror or a fake fetch, so no test needs the internet.
 * Several tests open a second host on the store of the first, which shows what is kept on disk and
 * not just in memory.
 */
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { zipOf, type TarMember } from '@zorlen/verified-download/testing';
import { expect, onTestFinished, test } from 'vitest';
import type { PreparationProgress } from '../contract.ts';
import { dependencyFile, pinOf, pluginOf, tarGzip, type PinnedFile } from './fixtures/plugin-of.ts';
import { archive, files, rootOf, seal, worker } from './fixtures/small-runtime.ts';
import { seedWith, testHost } from './fixtures/test-host.ts';

const { signal } = new AbortController();
const selection = { package: '@test/small' };
/**
 * The archive counts with its packed length, since progress is measured in downloaded bytes.
 */
const totalBytes = archive.length + worker.length;

test('prepares a package, tells how far it is, and finds it at the next start', async () => {
  const launchSet = () => ['worker.txt'];
  const plugins = [pluginOf({ runtime: files }, { launchSet, seal })];
  const { host, store } = await testHost({ plugins, seed: await seedWith(archive, worker) });
  expect(await host.inspectLaunch(selection)).toEqual({ status: 'idle' });
  expect(await host.describe()).toMatchObject([
    { dependency: 'runtime', state: 'absent', byteLength: totalBytes },
  ]);

  const reports: PreparationProgress[] = [];
  // The void drops the number that push returns, so the listener gives nothing back.
  const onProgress = (report: PreparationProgress) => void reports.push(report);
  const state = await host.prepare({ ...selection, signal, onProgress });
  const root = rootOf(state);
  // Reading follows the symlink, so this proves both that the link was made and that its target is
  // there.
  expect(await readFile(join(root, 'rt/lib/link'), 'utf8')).toBe('a');
  // The mask drops the bits for the file type: a regular file with mode 0o100755 gives 0o755.
  const modeOf = async (path: string) => (await stat(join(root, path))).mode & 0o777;
  expect(await Promise.all(['rt/bin/run', 'compiled'].map(modeOf))).toEqual([0o755, 0o644]);
  // The counts are complete at the end whatever the throttle has dropped, because completing a
  // file and entering a new phase are both reported at once.
  expect(reports.at(-1)).toMatchObject({
    attemptId: (state as { attemptId: string }).attemptId,
    completedBytes: totalBytes,
    totalBytes,
    completedDependencyFiles: 2,
  });
  expect(await readdir(join(store, 'staging'))).toEqual([]);

  // A second host on the same store stands for the next start. It gets no seed, and of the
  // closure's files it lists only the one that the launch set names.
  const later = await testHost({ plugins, store });
  expect(await later.host.inspectLaunch(selection)).toMatchObject({
    status: 'ready',
    closures: { runtime: { root, files: [{ path: 'worker.txt' }] } },
  });
});

/** Serves blobs as mirrors do. */
async function startMirror(blobs: readonly Uint8Array[], index?: object) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url!);
    // Only the end of the address is compared, so a blob is found under whatever folder the client
    // puts before its digest.
    const bytes = blobs.find((one) => request.url!.endsWith(hexOf(one)));
    if (request.url === '/qiv-seed.json' && index) response.end(JSON.stringify(index));
    else if (bytes) response.end(bytes);
    else response.writeHead(404).end();
  });
  // Port 0 lets the system pick a free one, so that test files can run side by side.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Closing alone would wait for connections that fetch keeps open for reuse, so these are ended
  // as well.
  onTestFinished(() => void server.close().closeAllConnections());
  return { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked };
}

/**
 * Pins hold the digest in base64 after their prefix, while blobs are named by the same digest in
 * hex.
 */
const hexOf = (bytes: Uint8Array) =>
  Buffer.from(pinOf(bytes).slice('sha256-'.length), 'base64').toString('hex');

test('takes files from a mirror, and each only once', async () => {
  // A sha512 pin doesn't tell the sha256 name under which a mirror keeps the blob. The index below
  // links the two, which is why it has to be asked for as well.
  const strong = { integrity: pinOf(worker, 'sha512') };
  const pinned = [files[0]!, dependencyFile({ name: 'worker.txt', bytes: worker, ...strong })];
  const dependencyFiles = [{ ...strong, blob: `blobs/sha256/${hexOf(worker)}` }];
  const index = { closures: [{ dependencyFiles }] };
  const { baseUrl, asked } = await startMirror([archive, worker], index);
  const mirror = { baseUrl, noFallback: true };
  const first = await testHost({ plugins: [pluginOf({ runtime: pinned })], mirror });
  rootOf(await first.host.prepare({ ...selection, signal }));
  const blobs = [archive, worker].map((bytes) => `/blobs/sha256/${hexOf(bytes)}`);
  // Three requests in all: two blobs and the index. Sorting both sides leaves the order of the
  // downloads open.
  expect(asked.toSorted()).toEqual([...blobs, '/qiv-seed.json'].toSorted());

  // One more file makes this another closure, so it has to be built anew. Its bytes are those of
  // worker.txt, and the offline host takes everything from the blobs that the first one stored;
  // the mirror's count stays at three.
  const sealed = [pluginOf({ runtime: [...pinned, { ...pinned[1]!, name: 'second.txt' }] })];
  const again = await testHost({ plugins: sealed, store: first.store, offline: true });
  rootOf(await again.host.prepare({ ...selection, signal }));
  expect(asked).toHaveLength(3);
});

test('callers share one attempt, which ends with the last of them', async () => {
  const answers = Promise.withResolvers<void>();
  const requests: AbortSignal[] = [];
  // Stays open until the test resolves the answers or the host aborts the request, as a real fetch
  // would. Without the second way out, the abandoned attempt would hang.
  const fetch = async (_url: unknown, options?: RequestInit) => {
    requests.push(options!.signal!);
    await Promise.race([
      answers.promise,
      new Promise((_, reject) =>
        options!.signal!.addEventListener('abort', () => reject(options!.signal!.reason)),
      ),
    ]);
    return new Response(worker);
  };
  const file = dependencyFile({ name: 'worker.txt', bytes: worker });
  // Both dependencies hold the same bytes under different names, so one request serves them both.
  const plugins = [pluginOf({ runtime: [file], extra: [{ ...file, name: 'extra.txt' }] })];
  const { host } = await testHost({ plugins, fetch: fetch as typeof globalThis.fetch });

  const leaving = new AbortController();
  const request = { ...selection, signal: leaving.signal };
  const alone = host.prepare(request);
  await eventually(() => expect(requests).toHaveLength(1));
  leaving.abort();
  const { attemptId } = (await alone) as { attemptId: string };
  // The only caller has left, so the download itself must stop and not just the waiting.
  await eventually(() => expect(requests[0]!.aborted).toBe(true));

  const second = new AbortController();
  // Naming both dependencies, one of them twice, has to count as the same work as naming none;
  // otherwise the two callers would not share an attempt.
  const dependencies = ['runtime', 'extra', 'runtime'];
  const left = host.prepare({ ...selection, signal: second.signal });
  const stayed = host.prepare({ ...selection, dependencies, signal });
  // The download has to be under way before the first caller leaves, or the test would not show
  // that it goes on for the other.
  await eventually(() => expect(requests).toHaveLength(2));
  second.abort();
  expect(await left).toMatchObject({ status: 'cancelled' });
  answers.resolve();
  const state = await stayed;
  expect(state).toMatchObject({
    status: 'ready',
    attemptId: ((await left) as { attemptId: string }).attemptId,
  });
  // The cancelled attempt is not taken up again: the later callers got a new one.
  expect(state).not.toMatchObject({ attemptId });
  // This signal was aborted long ago, and that decides even though the closure is ready by now.
  expect(await host.prepare(request)).toMatchObject({ status: 'cancelled' });
  host.dispose();
  await expect(host.prepare({ ...selection, signal })).rejects.toThrow('was disposed');
});

const raw = (text: string, file: Partial<PinnedFile> = {}): PinnedFile => ({
  name: 'raw.txt',
  bytes: new TextEncoder().encode(text),
  ...file,
});
const zip = (...names: string[]): PinnedFile => ({
  name: 'files.zip',
  bytes: zipOf(names.map((name) => ({ name, text: name }))),
  format: 'zip',
  destination: 'files',
});
const tar = async (...members: TarMember[]): Promise<PinnedFile> => ({
  name: 'files.tar.gz',
  bytes: await tarGzip(...members),
  format: 'tar.gz',
  destination: 'files',
});
/**
 * The const assertion keeps the type as the literal 'symlink'; a plain string would not fit the
 * member type.
 */
const link = (name: string, linkname: string) => ({ name, linkname, type: 'symlink' }) as const;

// Each row holds a name, a file and a part of the expected message. The link out of the archive
// sits at files/a, so its '../../b' would land one folder above the closure. The bomb packs two
// million equal characters into a small archive but declares only 10,000 unpacked bytes, and that
// declared number is the limit that stops it.
test.each<[string, PinnedFile, string]>([
  ['a path out of the closure', zip('a', '../b'), 'has an unsafe path'],
  ['a host file', raw('', { name: 'receipt.json' }), 'is written by the host when it seals'],
  ['a link out of the archive', await tar(link('a', '../../b')), 'leads out of the archive'],
  ['a link to nothing', await tar(link('a', 'b')), "Symlink 'a' -> 'b' does not resolve"],
  ['a loop of links', await tar(link('a', 'b'), link('b', 'a')), "Symlink 'a' forms a loop"],
  [
    'a bomb',
    { ...(await tar({ name: 'a', text: '0'.repeat(2_000_000) })), unpackedByteLength: 10_000 },
    'unpacks to more than 10000 bytes',
  ],
])('refuses %s, and leaves nothing behind', async (_, file, message) => {
  const plugins = [pluginOf({ runtime: [dependencyFile(file)] })];
  const { host, store } = await testHost({ plugins, seed: await seedWith(file.bytes) });
  const prepared = host.prepare({ ...selection, signal });
  await expect(prepared).rejects.toMatchObject({ code: 'EXTRACTION_REFUSED' });
  await expect(prepared).rejects.toThrow(message);
  // The refusal comes while files are being unpacked, so what was already written has to be
  // cleared away and nothing may look launchable.
  expect(await readdir(join(store, 'staging'))).toEqual([]);
  expect(await host.inspectLaunch(selection)).toEqual({ status: 'idle' });
});

test('two files of one name are refused', async () => {
  // The two archives have different names but unpack to the same path, files/a. Their bytes are
  // equal, so one seeded blob is enough.
  const twice = ['one', 'two'].map((name) => dependencyFile({ ...zip('a'), name }));
  const plugins = [pluginOf({ runtime: twice })];
  const { host } = await testHost({ plugins, seed: await seedWith(zip('a').bytes) });
  await expect(host.prepare({ ...selection, signal })).rejects.toThrow(
    "'files/a' was already written; two entries name it or the volume merges their case.",
  );
});

test('tells all places that were tried, and wrong bytes before anything else', async () => {
  const plugins = [pluginOf({ runtime: [dependencyFile({ name: 'worker.txt', bytes: worker })] })];
  const { baseUrl } = await startMirror([]);
  // Names under .invalid never resolve, so requests to the origin are sent to the empty mirror,
  // which answers 404. The error still names the origin's own address, because the swap happens
  // below the host.
  const fetch = (url: unknown) =>
    globalThis.fetch(String(url).replace('https://files.invalid', baseUrl));
  const fallback = { baseUrl, noFallback: false };
  const missing = await testHost({
    plugins,
    mirror: fallback,
    fetch: fetch as typeof globalThis.fetch,
  });
  const key = hexOf(worker);
  await expect(missing.host.prepare({ ...selection, signal })).rejects.toMatchObject({
    code: 'DOWNLOAD_FAILED',
    message: `Could not download worker.txt (0.1 MB) from ${baseUrl}/blobs/sha256/${key} (HTTP 404), https://files.invalid/worker.txt (HTTP 404). Verified dependency files are kept, so preparing again fetches only what is missing.`,
  });

  const seed = await seedWith(worker);
  // Has the same four bytes of length as the real content, 'work', so only the digest can tell
  // them apart.
  await writeFile(join(seed, 'blobs/sha256', key), 'play');
  const wrong = await testHost({
    plugins,
    seed,
    mirror: fallback,
    fetch: fetch as typeof globalThis.fetch,
  });
  // The mirror and the origin answer 404 here too, yet the error must speak of the wrong bytes,
  // since these need another remedy than a missing file.
  await expect(wrong.host.prepare({ ...selection, signal })).rejects.toMatchObject({
    code: 'INTEGRITY_MISMATCH',
    message: expect.stringContaining(`worker.txt from ${join(seed, 'blobs/sha256', key)} does not`),
  });

  // With neither a seed nor a mirror, only the network is left, and this host may not use it. The
  // error therefore lists no places.
  const offline = await testHost({ plugins, offline: true });
  await expect(offline.host.prepare({ ...selection, signal })).rejects.toThrow(
    'No source this host may use without the network has worker.txt.',
  );
});

test('a package that finds that it can’t run here says so, and isn’t sealed', async () => {
  const refusal = { reason: 'missing-system-library', message: 'libGL is missing.' } as const;
  // The seal step returns its refusal and doesn't throw, so the caller gets a blocked state with
  // the same reason and message.
  const plugins = [pluginOf({ runtime: files }, { seal: async () => refusal })];
  const { host, store } = await testHost({ plugins, seed: await seedWith(archive, worker) });
  expect(await host.prepare({ ...selection, signal })).toMatchObject({
    status: 'blocked',
    ...refusal,
  });
  expect(await readdir(store)).not.toContain('closures');

  // The fixture declares only a Linux variant, so the choice already fails on the operating
  // system. No seed is given, as the indicators alone decide this.
  const mac = { os: 'darwin', arch: 'arm64', translated: false, wasm: { threads: true } } as const;
  const elsewhere = await testHost({ plugins, indicators: mac });
  expect(await elsewhere.host.prepare({ ...selection, signal })).toMatchObject({
    status: 'blocked',
    reason: 'unsupported-target',
    message:
      '@test/small declares no runtime variant for this host (darwin-arm64; failing axis: os; nearest declared: linux-x64-glibc).',
  });
});
