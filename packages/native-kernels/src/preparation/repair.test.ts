/*
 * Damages sealed closures on disk and checks what verifying reports and what a repair restores.
 * Each test prepares a real closure from seeded blobs, changes its folder behind the host's back
 * and then asks a host about it. The later tests open a second host with other options on the same
 * store, to show how it treats a closure that it has not sealed or would not choose.
 */
import { chmod, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pluginOf } from './fixtures/plugin-of.ts';
import { archive, files, rootOf, seal, worker } from './fixtures/small-runtime.ts';
import { seedWith, testHost } from './fixtures/test-host.ts';

const { signal } = new AbortController();
const selection = { package: '@test/small' };

// The two lists are the dependency files to unpack again and the paths that differ. The first is
// empty when nothing from an archive has changed: extra files are just removed, and what the
// package compiled or the launch index is made again by sealing.
test.each<[string, (root: string) => Promise<unknown>, string[], string[]]>([
  [
    'a changed file',
    (root) => writeFile(join(root, 'worker.txt'), 'play'),
    ['worker.txt'],
    ['worker.txt'],
  ],
  [
    'a changed mode',
    (root) => chmod(join(root, 'rt/bin/run'), 0o644),
    ['runtime.tar.gz'],
    ['rt/bin/run'],
  ],
  [
    'a changed link',
    async (root) => {
      await rm(join(root, 'rt/lib/link'));
      // The new target exists inside the closure, so the link still resolves; only comparing its
      // text shows the change.
      await symlink('../bin/run', join(root, 'rt/lib/link'));
    },
    ['runtime.tar.gz'],
    ['rt/lib/link'],
  ],
  ['a file too much', (root) => writeFile(join(root, 'rt/more'), ''), [], ['rt/more']],
  ['what was compiled', (root) => rm(join(root, 'compiled')), [], ['compiled']],
  [
    'the launch index',
    (root) => writeFile(join(root, 'launch-index.json'), '{}'),
    [],
    ['launch-index.json'],
  ],
  [
    'a folder that became a link',
    async (root) => {
      // Every file can still be read through the link, so at first only additions are found. The
      // first round of the repair removes the link and the moved files, which leaves the real ones
      // missing, and the second round unpacks them again. One round would not be enough.
      await rename(join(root, 'rt/lib'), join(root, 'elsewhere'));
      await symlink('../elsewhere', join(root, 'rt/lib'));
    },
    [],
    ['elsewhere/a.txt', 'elsewhere/link', 'rt/lib'],
  ],
])('repairs %s', async (_, damage, dependencyFiles, changed) => {
  const launchSet = () => ['worker.txt'];
  const plugins = [pluginOf({ runtime: files }, { launchSet, seal })];
  const { host } = await testHost({ plugins, seed: await seedWith(archive, worker) });
  const root = rootOf(await host.prepare({ ...selection, signal }));
  await damage(root);
  const found = { dependencyFiles, files: changed };
  expect(await host.verify({ ...selection, signal })).toMatchObject([
    { status: 'stale', ...found },
  ]);
  const repair = { ...selection, signal, repair: true };
  // A repaired report lists what was found before the repair; the next call shows that nothing is
  // left of it.
  expect(await host.verify(repair)).toMatchObject([{ status: 'repaired', ...found }]);
  expect(await host.verify(repair)).toMatchObject([{ status: 'intact', files: [] }]);
  expect(await readFile(join(root, 'rt/lib/link'), 'utf8')).toBe('a');
});

test('what another version has sealed is checked before it is used', async () => {
  const plugins = [pluginOf({ runtime: files })];
  const seed = await seedWith(archive, worker);
  const { host, store } = await testHost({ plugins, seed });
  const root = rootOf(await host.prepare({ ...selection, signal }));
  await writeFile(join(root, 'worker.txt'), 'play');

  // Only the version differs, and that is enough to keep the closure from launching until it has
  // been checked. Being offline, this host can mend the file only from the blobs in the store.
  const newer = await testHost({ plugins, store, qivVersion: '2.0.0', offline: true });
  expect(await newer.host.inspectLaunch(selection)).toEqual({ status: 'idle' });
  expect(await newer.host.describe()).toMatchObject([{ state: 'stale' }]);
  rootOf(await newer.host.prepare({ ...selection, signal }));
  expect(await readFile(join(root, 'worker.txt'), 'utf8')).toBe('work');
  expect(await newer.host.inspectLaunch(selection)).toMatchObject({ status: 'ready' });
  // It works both ways: the closure now bears the newer version, so the older host has to check it
  // again.
  expect(await host.describe()).toMatchObject([{ state: 'stale' }]);

  // Without blobs or network the repair has no source for the file. That is reported as stale and
  // not thrown.
  await rm(join(store, 'blobs'), { recursive: true });
  await writeFile(join(root, 'worker.txt'), 'play');
  const [report] = await newer.host.verify({ ...selection, signal, repair: true });
  expect(report).toMatchObject({ status: 'stale', dependencyFiles: ['worker.txt'] });
});

test('a closure in use stays in use when another one would be chosen', async () => {
  const [declared] = pluginOf({ runtime: files }).deployment.dependencies['runtime']!;
  const musl = { runtime: 'native', os: 'linux', arch: 'x64', libc: 'musl' } as const;
  const plugin = pluginOf({ runtime: files });
  // The musl variant holds only the second file, so it has another integrity and would be another
  // closure, which nobody has prepared.
  const runtime = [declared!, { target: musl, files: files.slice(1) }];
  const deployment = { ...plugin.deployment, dependencies: { runtime } };
  const plugins = [{ ...plugin, deployment }];
  const { host, store } = await testHost({ plugins, seed: await seedWith(archive, worker) });
  const root = rootOf(await host.prepare({ ...selection, signal }));
  // The forced target would choose musl, yet the sealed glibc closure stays ready and the other is
  // only mentioned as the better one.
  const forced = await testHost({ plugins, store, selection: { target: 'linux-x64-musl' } });
  expect((await forced.host.inspect(selection)).state).toMatchObject({
    status: 'ready',
    receipts: { runtime: { root } },
    betterVariantAvailable: { runtime: musl },
  });
});
