import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PreparationProgress, PreparationState } from '../contract.ts';
import {
  dependencyFile,
  pluginOf,
  seedWith,
  tarGzip,
  testFolder,
  testHost,
} from './fixtures/small-package.ts';

const { signal } = new AbortController();
const selection = { package: '@test/small' };

const archive = await tarGzip(
  { name: 'runtime/bin/run', text: '#!/bin/sh\n', mode: 0o755 },
  { name: 'runtime/lib/a.txt', text: 'a' },
  { name: 'runtime/lib/link', type: 'symlink', linkname: 'a.txt' },
);
const worker = new TextEncoder().encode('work');
const files = [
  dependencyFile({
    name: 'runtime.tar.gz',
    bytes: archive,
    format: 'tar.gz',
    destination: 'rt',
    stripComponents: 1,
  }),
  dependencyFile({ name: 'worker.txt', bytes: worker }),
];

function rootOf(state: PreparationState): string {
  if (state.status !== 'ready') throw new Error(JSON.stringify(state));
  return state.receipts['runtime']!.root;
}

test('prepares a package, tells how far it is, and finds it at the next start', async () => {
  const launchSet = () => ['worker.txt'];
  const plugins = [pluginOf({ runtime: files }, { launchSet })];
  const { host, store } = await testHost({ plugins, seed: await seedWith(archive, worker) });
  expect(await host.inspectLaunch(selection)).toEqual({ status: 'idle' });
  expect(await host.describe()).toMatchObject([
    { dependency: 'runtime', state: 'absent', byteLength: archive.length + worker.length },
  ]);

  const reports: PreparationProgress[] = [];
  const onProgress = (report: PreparationProgress) => void reports.push(report);
  const state = await host.prepare({ ...selection, signal, onProgress });
  const root = rootOf(state);
  expect(await readFile(join(root, 'rt', 'lib', 'link'), 'utf8')).toBe('a');
  expect((await stat(join(root, 'rt', 'bin', 'run'))).mode & 0o777).toBe(0o755);
  const totalBytes = archive.length + worker.length;
  expect(reports.at(-1)).toMatchObject({
    attemptId: (state as { attemptId: string }).attemptId,
    completedBytes: totalBytes,
    totalBytes,
    completedDependencyFiles: 2,
  });
  expect(await readdir(join(store, 'staging'))).toEqual([]);

  const later = await testHost({ plugins, store });
  expect(await later.host.inspectLaunch(selection)).toMatchObject({
    status: 'ready',
    closures: { runtime: { root, files: [{ path: 'worker.txt' }] } },
  });
});
