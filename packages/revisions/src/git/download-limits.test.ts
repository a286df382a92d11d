import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { fetchObjectsWithinLimits, fetchWithinLimits } from './download-limits.ts';

const gigabyte = 1024 ** 3;
const remote = { name: 'backup', url: 'https://example.org/a.git' };
const reason = {
  code: 'DISK_FULL',
  message: 'example.org sends more than this disk has room for.',
};

test('what leaves a disk nearly full is ended, and only its own remains go', async () => {
  const gitFolder = temporaryFolder();
  const [packs, largeObjects] = [
    join(gitFolder, 'objects/pack'),
    join(gitFolder, 'lfs/incomplete'),
  ];
  for (const folder of [packs, largeObjects]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'tmp_of_another'), '');
  }
  const pointer = { oid: 'a'.repeat(64), size: 50 * gigabyte };
  let room = 0;
  const limits = { gitFolder, remote, roomAt: async () => room };
  /** Takes room as it runs, until it is stopped. */
  const download = (path: string) => async (signal: AbortSignal) => {
    writeFileSync(path, '');
    room *= 0.4;
    const stopped = Promise.withResolvers<never>();
    signal.addEventListener('abort', () => stopped.reject(new Error('stopped')));
    return stopped.promise;
  };
  for (const before of [2 * gigabyte, gigabyte / 10]) {
    room = before;
    await expect(
      fetchWithinLimits(limits, download(join(packs, 'tmp_pack_1'))),
    ).rejects.toMatchObject(reason);
    room = before;
    const fetchObject = download(join(largeObjects, `${pointer.oid}.part`));
    expect(await fetchObjectsWithinLimits(limits, [pointer], fetchObject)).toMatchObject(reason);
  }
  for (const folder of [packs, largeObjects]) {
    expect(readdirSync(folder)).toEqual(['tmp_of_another']);
  }
});
