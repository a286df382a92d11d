/*
 * Checks what is left of a store after its process was killed, its file damaged or its disk
 * filled, and when two processes store at once. Some tests run a storing script in processes of
 * their own, others change the closed database file directly or mount a small file system. Opening
 * a store on the same folder again then shows which results survived and whether new ones can be
 * stored.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  openSync,
  readFileSync,
  statSync,
  statfsSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { fileURLToPath } from 'node:url';
import { revisionReserveFloorBytes } from '@zorlen/filesystem/capacity';
import { expect, onTestFinished, test, type TestContext } from 'vitest';
import { leafOf, resultOf } from './fixtures/results.ts';
import {
  databaseIn,
  expectConsistency,
  startStore,
  temporaryFolder,
} from './fixtures/start-store.ts';

const keepStoring = fileURLToPath(new URL('fixtures/keep-storing.ts', import.meta.url));

function startStoring(directory: string, from: number, ...count: readonly number[]) {
  const args = [keepStoring, directory, ...[from, ...count].map(String)];
  const storing = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void storing.kill('SIGKILL'));
  storing.stdout.setEncoding('utf8');
  return storing;
}

test('a process killed while it stores leaves whole results and right counts', async () => {
  const directory = temporaryFolder();
  for (let round = 0; round < 6; round += 1) {
    const storing = startStoring(directory, round * 1000);
    // The first output shows that storing has begun; the kill then comes 0 to 15 ms later, 3 ms
    // more each round.
    await once(storing.stdout, 'data');
    await new Promise((resolve) => setTimeout(resolve, round * 3)); // somewhere in the middle
    storing.kill('SIGKILL');
    // The process has to be gone before its database is looked at.
    await once(storing, 'close');
    expectConsistency(directory);
  }
  const { found } = await startStore({ directory });
  // The last round began at 5000 and was killed only after it had reported something, so its first
  // result must have survived.
  expect(await found(await resultOf(5000, 'result 5000'))).toEqual([5000]);
});

test('processes that store the same results at once keep one of each', async () => {
  const directory = temporaryFolder();
  const processes = [startStoring(directory, 0, 60), startStoring(directory, 0, 60)];
  const outputs = await Promise.all(
    processes.map(async (storing) => (await storing.stdout.toArray()).join('')),
  );
  // Both processes are to hear "committed" for each of the 60, whichever of them came first.
  const committed = Array.from({ length: 60 }, (_, index) => `${index} committed\n`).join('');
  expect(outputs).toEqual([committed, committed]);
  expectConsistency(directory);
  const { control } = await startStore({ directory });
  expect(await control.inspect()).toMatchObject({ entries: 121 });
});

test('a damaged database gives way to a new one', async () => {
  const result = await resultOf('lid', 'lid');
  for (const damage of [
    (path: string) => writeFileSync(path, 'no database at all, but a text that is long enough'),
    (path: string) => truncateSync(path, 20_000),
    (path: string) => {
      const file = openSync(path, 'r+');
      // The first 16384 bytes, with SQLite's header, stay as they are, so the file still passes
      // for a database until more of it is read.
      for (let page = 1; page < statSync(path).size / 16384; page += 1) {
        writeSync(file, new Uint8Array(16384).fill(255), 0, 16384, page * 16384);
      }
      closeSync(file);
    },
  ]) {
    const first = await startStore();
    await first.put(result);
    // Closed first, so that no open connection still writes to the file that is damaged next.
    await first.dispose();
    damage(databaseIn(first.directory));

    const { put, found } = await startStore(first);
    expect(await found(result)).toEqual([]);
    await put(result);
    expect(await found(result)).toEqual(['lid']);
    expectConsistency(first.directory);
  }
});

test('a result with damaged bytes is not found, and can be stored again', async () => {
  const { directory, put, dispose, pin } = await startStore();
  const leaf = await leafOf('the leaf');
  const result = await resultOf('lid', 'lid', [leaf]);
  await put(leaf, result);
  await pin('release', result.actionDigest);
  await dispose();
  const database = new DatabaseSync(databaseIn(directory));
  // The new bytes are as many as the old, so only the digest gives them away. The length of 8
  // picks the leaf and leaves the 3 bytes of "lid" alone.
  database.exec(`UPDATE content_part SET bytes = CAST('THE LEAF' AS BLOB) WHERE length(bytes) = 8`);
  database.close();

  const again = await startStore({ directory });
  expect(await again.found(leaf)).toEqual([]);
  await again.control.collect(); // whatever was begun has ended then
  expectConsistency(directory);
  // The result goes with the leaf it depends on, and its pin doesn't save it: discardIfDamaged
  // removes the memberships before it deletes the records.
  expect(await again.control.inspect()).toMatchObject({ entries: 0, pinnedBytes: 0 });
  expect(await again.put(leaf, result)).toMatchObject({ conflicts: [] });
  expect(await again.found(leaf, result)).toEqual([null, 'lid']);
  expectConsistency(directory);
});

test('a database of a newer version is left alone', async () => {
  const { directory, dispose } = await startStore();
  await dispose();
  const path = databaseIn(directory);
  const database = new DatabaseSync(path);
  database.exec('PRAGMA user_version = 2');
  database.close();
  const before = readFileSync(path);
  await expect(startStore({ directory })).rejects.toMatchObject({ code: 'COMPUTE_STORE_NEWER' });
  expect(readFileSync(path).equals(before)).toBe(true);
});

/** A file system that says it has a gigabyte, until it is told the truth. */
function diskOf(context: TestContext): { folder: string; resize(size: string): void } {
  const folder = temporaryFolder();
  const mount = (...options: readonly string[]) =>
    spawnSync('mount', ['-t', 'tmpfs', '-o', options.join(','), 'qiv-test', folder]).status;
  // The status is null where there is no mount command, which skips the test as well.
  if (mount('size=1g') !== 0) context.skip('mounting is not allowed here');
  // Lazy, since a store may still have files open in the folder.
  onTestFinished(() => void execFileSync('umount', ['--lazy', folder]));
  return { folder, resize: (size) => expect(mount('remount', `size=${size}`)).toBe(0) };
}

test('the reserve of a small disk stays free, also while results are on their way', async (context) => {
  const { folder: directory, resize } = diskOf(context);
  resize('400m');
  const { put } = await startStore({ directory, reserveBytes: 2 ** 31 }); // more than a small disk has
  const free: number[] = [];
  for (let name = 0; name < 40; name += 1) {
    await put(await resultOf(name, new Uint8Array(10_000_000).fill(name)));
    const { bavail, bsize } = statfsSync(directory);
    free.push(bavail * bsize);
  }
  expect(Math.min(...free)).toBeGreaterThanOrEqual(revisionReserveFloorBytes);
  // VolumeAdmission asks for twice the bytes of a result, 20,000,000 here, so the margin is two
  // such writes.
  expect(Math.min(...free)).toBeLessThan(revisionReserveFloorBytes + 40_000_000); // the rest is used
});

test('a full disk costs what does not fit, and gets back what the store can spare', async (context) => {
  const { folder: directory, resize } = diskOf(context);
  const { put, found } = await startStore({ directory });
  const [first, large, next] = [
    await resultOf('first', new Uint8Array(2_000_000)),
    await resultOf('large', new Uint8Array(8_000_000)),
    await resultOf('next', 'next'),
  ];
  await put(first); // and the disk was measured
  resize('8m');
  // The gigabyte measured before still counts, as measuring again waits for 64 MiB and the first
  // result took 4,000,000 bytes. So the large one is admitted, and the disk itself runs out.
  expect(await put(large)).toEqual({ status: 'quota' });
  expect(await found(first, large)).toEqual(['first']);

  // Now the store knows that the disk is short, and the disk belongs to the person's files.
  expect(await put(next)).toEqual({ status: 'quota' });
  // The older result was evicted to make up for the shortfall, though the new one was still
  // refused.
  expect(await found(first)).toEqual([]);
  // The file may shrink some time after the put was answered, hence the poll.
  await expect.poll(() => statSync(databaseIn(directory)).size).toBeLessThan(1_000_000);

  resize('1g');
  await put(large);
  // Found only if the short measurement no longer decides once there is room again.
  expect(await found(large)).toEqual(['large']);
  expectConsistency(directory);
});
