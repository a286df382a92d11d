/*
 * Checks that both kinds of download end when room runs short, and that they clear away their own
 * partial files but nobody else's. No disk is filled: the download lowers the number that `roomAt`
 * returns, then waits until its signal stops it.
 */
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

test('what leaves a disk nearly full is ended, and nothing of it stays', async () => {
  const gitFolder = temporaryFolder();
  const [objects, unfinished] = ['objects', 'lfs/incomplete'].map((path) => join(gitFolder, path));
  for (const folder of [objects!, unfinished!]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'tmp_of_another'), '');
  }
  // An empty partial file is far below this size, so only the lack of room can be why it goes.
  const pointer = { oid: 'a'.repeat(64), size: 50 * gigabyte };
  let room = 0;
  const limits = { gitFolder, remote, roomAt: async () => room };
  /** Takes room as it runs, until it is stopped. */
  const download = async (signal: AbortSignal, path: string) => {
    writeFileSync(path, '');
    room *= 0.4;
    const stopped = Promise.withResolvers<never>();
    signal.addEventListener('abort', () => stopped.reject(new Error('stopped')));
    return stopped.promise;
  };
  // From 2 GiB, 1 GiB has to stay free, and the download leaves 0.8. From 0.1 GiB, half is the
  // limit, and 0.04 is below 0.05.
  for (const before of [2 * gigabyte, gigabyte / 10]) {
    room = before;
    const fetching = fetchWithinLimits(limits, (signal, { GIT_OBJECT_DIRECTORY: apart = '' }) =>
      download(signal, join(apart, 'tmp_pack_1')),
    );
    await expect(fetching).rejects.toMatchObject(reason);
    room = before;
    const reached = await fetchObjectsWithinLimits(limits, [pointer], (signal) =>
      download(signal, join(unfinished!, `${pointer.oid}.part`)),
    );
    // Here the reason is returned, where the fetch of revisions throws it.
    expect(reached).toMatchObject(reason);
  }
  for (const folder of [objects!, unfinished!]) {
    expect(readdirSync(folder)).toEqual(['tmp_of_another']);
  }
});
