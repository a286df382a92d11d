/*
 * Prepares a small package on real tmpfs mounts, to see both ways a disk can be too small: known
 * from the start, and found out while the package seals. Each test mounts its own store, and is
 * skipped where mounting isn't permitted.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pluginOf } from './fixtures/plugin-of.ts';
import { archive, files, worker } from './fixtures/small-runtime.ts';
import { seedWith, testFolder, testHost } from './fixtures/test-host.ts';

/**
 * Its controller isn't kept, so this signal can't abort.
 */
const { signal } = new AbortController();

/** A disk of this size, on machines that let tests mount one. */
async function smallDisk(size: string, skip: (reason: string) => void): Promise<string> {
  const folder = await testFolder();
  const mounted = spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'qiv-test', folder]);
  // Calling skip throws, so no unmount is registered for a mount that failed.
  if (mounted.status !== 0) skip('mounting is not allowed here');
  // A lazy unmount also succeeds while something still holds the folder open.
  onTestFinished(() => void execFileSync('umount', ['--lazy', folder]));
  return folder;
}

test('a disk that is too small is told before anything is downloaded', async ({ skip }) => {
  const store = await smallDisk('100m', skip);
  const { host } = await testHost({ plugins: [pluginOf({ runtime: files })], store });
  const prepared = host.prepare({ package: '@test/small', signal });
  await expect(prepared).rejects.toMatchObject({ code: 'STORE_EXHAUSTED' });
  await expect(prepared).rejects.toThrow(/free \d+ MB more. Run qiv prepare --gc/);
});

test('a disk that becomes full is told as such, and nothing half done is used', async ({
  skip,
}) => {
  const store = await smallDisk('400m', skip);
  const filling = join(store, 'others.bin');
  const plugins = [
    pluginOf(
      { runtime: files },
      {
        // Sealing comes after unpacking, so the space check is already behind. Of 400 MiB the
        // filler takes 390, which leaves at most 10 MiB for a file of 20,000,000 bytes.
        async seal({ root }) {
          execFileSync('fallocate', ['-l', '390M', filling]);
          await writeFile(join(root, 'compiled'), new Uint8Array(20_000_000));
          return undefined;
        },
      },
    ),
  ];
  const { host } = await testHost({ plugins, store, seed: await seedWith(archive, worker) });
  const prepared = host.prepare({ package: '@test/small', signal });
  await expect(prepared).rejects.toMatchObject({ code: 'STORE_EXHAUSTED' });
  await expect(prepared).rejects.toThrow('The disk became full while @test/small was prepared');
  // The closure was being built below staging, so an empty folder shows that the half-done tree is
  // gone.
  expect(await readdir(join(store, 'staging'))).toEqual([]);
  expect(await host.inspectLaunch({ package: '@test/small' })).toEqual({ status: 'idle' });
  await rm(filling);
});
