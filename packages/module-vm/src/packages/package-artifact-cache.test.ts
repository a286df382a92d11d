/*
 * Exercises the package cache over real HTTP, with one local server in place of both CDNs, and
 * then the whole path from bundling to execution. Each test states which pages the server has, so
 * a page left out acts as a failing CDN. The first tests call the cache directly and check what it
 * returns, which requests reached the server and what lies on disk. The last two hand a cache to a
 * module VM, bundle small projects and run the result, so that a computed value shows which code
 * was linked in.
 */
import { sha256Hex } from '@zorlen/core';
import type { ServerResponse } from 'node:http';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveModules } from '../fixtures/module-server.ts';
import { projectOf } from '../fixtures/project-of.ts';
import { createBundlerModuleVm } from '../module-vm.ts';
import { PackageArtifactCache } from './package-artifact-cache.ts';

/**
 * Never aborted, so tests can share it wherever cancellation plays no part.
 */
const { signal } = new AbortController();

/**
 * A string is sent as the body with status 200. A function takes over the response and may leave
 * it open.
 */
type Page = string | ((response: ServerResponse) => void);

/** A cache whose two CDNs are one server of these pages. */
async function cacheOver(pages: Record<string, Page>) {
  const requests: string[] = [];
  const origin = await serveModules(({ url = '' }, response) => {
    requests.push(url);
    // Looked up at each request, so a test can add a page after the server has started. An unknown
    // path gets 503, which is how a CDN is made to fail.
    const page = pages[url];
    if (typeof page === 'function') page(response);
    else response.writeHead(page === undefined ? 503 : 200).end(page);
  });
  const filesystem = await projectOf({});
  // With a shared origin, only the path tells the providers apart: "/gears?bundle" is asked of the
  // first, "/npm/gears/+esm" of the second.
  const cache = new PackageArtifactCache(filesystem, [
    { provider: 'esm.sh', origin },
    { provider: 'jsdelivr', origin },
  ]);
  return { cache, filesystem, requests, origin };
}

/** The first answer of the bundling CDN, which only names the bundle. */
const naming = (path: string) => (response: ServerResponse) => {
  response.writeHead(200, { 'x-esm-path': path }).end('export * from "elsewhere";');
};

const bundlePath = '/gears@1.4.2/es2022/gears.bundle.mjs';
const code = 'export const teeth = 24;';

test('a package is downloaded once, pinned on disk, and downloaded again when the disk differs', async () => {
  const { cache, filesystem, requests, origin } = await cacheOver({
    '/gears?bundle': naming(bundlePath),
    [bundlePath]: code,
  });
  // Both calls start before either is awaited. Getting the very same object back shows that they
  // share one download.
  const callers = [cache.ensure('gears', signal), cache.ensure('gears', signal)];
  const [identity, same] = await Promise.all(callers);
  expect(identity).toBe(same);
  const bytesHash = sha256Hex(new TextEncoder().encode(code));
  const cachePath = `.qiv/packages/artifacts/${bytesHash}.mjs`;
  expect(identity).toEqual({
    cachePath,
    exactVersion: '1.4.2',
    bytesHash,
    resolutionMetadata: {
      requestedSpecifier: 'gears',
      provider: 'esm.sh',
      resolvedUrl: origin + bundlePath,
    },
  });
  expect(await filesystem.readFile(cachePath, 'utf8')).toBe(code);

  // Without any CDN this cache can answer only from the disk, and the request list must stay at
  // the two entries of the first download.
  const nextCache = new PackageArtifactCache(filesystem, []);
  await expect(nextCache.ensure('gears', signal)).resolves.toEqual(identity);
  expect(requests).toEqual(['/gears?bundle', bundlePath]);

  // The changed bytes no longer match the hash that was pinned. The cache without CDNs has to
  // fail, while the first one fetches the package again and restores the file.
  await filesystem.writeFile(cachePath, 'export const teeth = 25;');
  await expect(nextCache.ensure('gears', signal)).rejects.toThrow(
    "Failed to acquire package 'gears'.",
  );
  await expect(cache.ensure('gears', signal)).resolves.toEqual(identity);
  expect(await filesystem.readFile(cachePath, 'utf8')).toBe(code);
});

for (const [title, path] of [
  ['lies on another origin', 'https://example.com/gears@1.4.2/gears.bundle.mjs'],
  ['is no bundle', '/gears@1.4.2/gears.mjs'],
  ['has another version', bundlePath],
] as const) {
  // The third path is served and is a bundle, but it names 1.4.2 where 1.3.0 was asked for, so
  // only the version can rule it out.
  test(`the other CDN is asked when the named bundle ${title}`, async () => {
    const { cache } = await cacheOver({
      '/gears@1.3.0?bundle': naming(path),
      [bundlePath]: code,
      '/npm/gears@1.3.0/+esm': '/* gears@9.9.9 */',
    });
    await expect(cache.ensure('gears@1.3.0', signal)).resolves.toMatchObject({
      exactVersion: '1.3.0', // as asked for, whatever the answer names
      resolutionMetadata: { provider: 'jsdelivr' },
    });
  });
}

test('a failure is remembered for a while, an abort is not', async () => {
  // Only the clock is faked; real timers keep running for the network.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const pages: Record<string, Page> = { '/npm/gears/+esm': 'export const nameless = 1;' };
  const { cache, requests } = await cacheOver(pages);
  const failure = await cache.ensure('gears', signal).catch((error: Error) => error);
  expect(failure).toMatchObject({
    message: "Failed to acquire package 'gears'.",
    cause: { message: 'CDN response did not identify an exact package version.' },
  });
  // The package could now be had, yet the same error object comes back and the count stays at two,
  // one request per CDN. After 60 seconds on the clock it is tried again.
  pages['/gears?bundle'] = '/* gears@1.4.2 */';
  await expect(cache.ensure('gears', signal)).rejects.toBe(failure);
  expect(requests).toHaveLength(2);
  vi.setSystemTime(Date.now() + 60_000);
  await expect(cache.ensure('gears', signal)).resolves.toMatchObject({ exactVersion: '1.4.2' });
});

test('a download goes on until its last caller has left, and then ends', async () => {
  const answers: ServerResponse[] = [];
  const hold = (response: ServerResponse) => answers.push(response);
  const { cache } = await cacheOver({ '/gears?bundle': hold, '/gears/small?bundle': hold });
  const [leaving, staying] = [new AbortController(), new AbortController()];
  const left = cache.ensure('gears', leaving.signal);
  const stayed = cache.ensure('gears', staying.signal);
  // The request must have arrived before the first caller leaves, or the abort would not meet a
  // running download. A single answer also shows that both callers wait for the same one.
  await eventually(() => expect(answers).toHaveLength(1));
  leaving.abort(new Error('Enough'));
  await expect(left).rejects.toThrow('Enough');
  answers[0]?.end('/* gears@1.4.2 */');
  await expect(stayed).resolves.toMatchObject({ exactVersion: '1.4.2' });

  const abandoned = cache.ensure('gears/small', staying.signal);
  await eventually(() => expect(answers).toHaveLength(2));
  // Listening has to start before the abort, or the close event could be missed. It fires here
  // because the only caller has left.
  const closed = new Promise((resolve) => answers[1]?.on('close', resolve));
  staying.abort(new Error('Enough'));
  await expect(abandoned).rejects.toThrow('Enough');
  await closed;
  // A third request proves that the aborted download was not kept as a failure.
  const again = cache.ensure('gears/small', signal);
  await eventually(() => expect(answers).toHaveLength(3));
  answers[2]?.end('/* gears@1.4.2 */');
  await expect(again).resolves.toMatchObject({ exactVersion: '1.4.2' });
});

test('a project without a lock file imports packages, and is told to install them', async () => {
  const { cache: artifacts, filesystem } = await cacheOver({
    '/gears?bundle': naming(bundlePath),
    [bundlePath]: `import { pi } from '/node/pi.mjs'; export const teeth = 24, angle = 2 * pi / 24;`,
    '/node/pi.mjs': 'export const pi = 3;',
  });
  await filesystem.writeFile('main.js', `import './part.js'; export { angle } from 'gears';`);
  // The package is imported from two files, yet one warning is expected.
  await filesystem.writeFile('part.js', `import { teeth } from 'gears';`);
  await filesystem.writeFile('lost.js', `import 'geers';`);
  const admitsOrigin = async () => true; // the package's server isn't one of the real ones
  const vm = createBundlerModuleVm({ filesystem, artifacts, admitsOrigin });
  expect(await vm.bundle({ entryPath: 'lost.js' }, signal)).toMatchObject({
    issues: [{ message: "Failed to acquire package 'geers'. HTTP 503 Service Unavailable" }],
  });
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  expect(bundle).toMatchObject({
    success: true,
    unresolvedPaths: ['package-lock.json'],
    issues: [
      {
        message:
          "'gears' was loaded as a CDN bundle because the project has no package-lock.json. Run Install to lock and install it.",
        severity: 'warning',
        details: { package: { code: 'package-not-locked', name: 'gears' } },
      },
    ],
  });
  const result = bundle.success && (await vm.execute(bundle.code, signal));
  // 2 * 3 / 24 = 0.25, which needs the value from the module that the package itself imports.
  expect(result).toMatchObject({ value: { angle: 0.25 } });
});

// A version range with ">" encoded, an exact file and the other CDN's form all have to lead to the
// same registered name.
test.for([
  '/solids@%3E0.14.3?target=es2022',
  '/solids@0.19.1/es2022/solids.mjs',
  '/npm/solids@0.19.1/+esm',
])('a package that imports %s gets the library that the kernel has loaded', async (address) => {
  // The server has no page for the imported address, so "loaded" can come only from the registered
  // module.
  const { cache: artifacts, filesystem } = await cacheOver({
    '/gears?bundle': naming(bundlePath),
    [bundlePath]: `export { default } from '${address}';`,
  });
  await filesystem.writeFile('main.js', `export { default as library } from 'gears';`);
  const vm = createBundlerModuleVm({ filesystem, artifacts });
  vm.registerModule('solids', { code: 'export default "loaded";' });
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  const result = bundle.success && (await vm.execute(bundle.code, signal));
  expect(result).toMatchObject({ value: { library: 'loaded' } });
});
