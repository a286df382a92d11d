/*
 * Tries the lock, the record of healthy images, the location check and the installation on real
 * files, on Linux only. Each test gets a fresh folder with an executable image that reads "first",
 * and the folder goes when the test ends. Images are short words, so that a byte count can be
 * followed by eye. The tests call the exported functions and then look at the names and bytes in
 * the folder.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, test } from 'vitest';
import { releaseDigest } from '../release-digest.ts';
import { acknowledgeHealthyAppImage, healthPath, readHealth, recoveryPath } from './health.ts';
import { prepareAppImageInstallation } from './install.ts';
import { acquireAppImageLease } from './lease.ts';
import { validateAppImageLocation } from './location.ts';

describe.runIf(process.platform === 'linux')('beside an AppImage', () => {
  let folder: string;
  let current: string;
  beforeEach(() => {
    // The location check refuses a path that differs from its real path, and the temporary folder
    // may itself be reached through a link.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-image-')));
    current = join(folder, 'Qiv.AppImage');
    writeFileSync(current, 'first', { mode: 0o755 });
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  async function acknowledge(text: string, version: string) {
    // The kept copy is a hard link to the same file, so writing over the image in place would
    // change that copy too. Removing the name first makes a new file.
    rmSync(current);
    writeFileSync(current, text);
    const expectedCurrent = await releaseDigest(current);
    await acknowledgeHealthyAppImage({ current, expectedCurrent, version });
    return { sha512: expectedCurrent, version };
  }

  test('nothing is written through links, nor where others may write', () => {
    const link = join(folder, 'link');
    symlinkSync(folder, link);
    for (const path of [
      'Qiv.AppImage',
      join(link, 'Qiv.AppImage'),
      `${folder}/../x/Qiv.AppImage`,
    ]) {
      assert.throws(() => validateAppImageLocation(path));
    }
    assert.equal(validateAppImageLocation(current), current);
    // The group's write bit is enough to be refused: 0o770 & 0o22 leaves 0o20.
    chmodSync(folder, 0o770);
    assert.throws(() => validateAppImageLocation(current), /not shared writable/);
  });

  test('one process writes at a time, which a lock tells that is nobody else’s', async () => {
    const release = await acquireAppImageLease(current);
    await assert.rejects(acquireAppImageLease(current));
    await release();
    await release();
    await (
      await acquireAppImageLease(current)
    )();

    const lock = `${current}.update-lock`;
    chmodSync(lock, 0o644);
    await assert.rejects(acquireAppImageLease(current), /private regular file/);
    chmodSync(lock, 0o600);
    // The mode is right again, but a second name raises the link count to 2, and only 1 is
    // accepted.
    linkSync(lock, join(folder, 'second-name'));
    await assert.rejects(acquireAppImageLease(current), /private regular file/);
  });

  test('the last two images that worked are known and kept', async () => {
    const first = await acknowledge('first', '1.0.0');
    const second = await acknowledge('second', '1.1.0');
    // The same image again must not push the first one out of the record.
    await acknowledge('second', '1.1.0');
    const known = { schemaVersion: 1, healthy: second, previousHealthy: first };
    assert.deepEqual(await readHealth(current), known);
    const third = await acknowledge('third', '1.2.0');
    const kept = readdirSync(folder).filter((name) => name.includes('recovery'));
    assert.deepEqual(
      kept.toSorted(),
      [second, third]
        .map(({ sha512 }) => recoveryPath(current, sha512).slice(folder.length + 1))
        .toSorted(),
    );

    // Linking finds the name taken and accepts that, but the digest then differs. This happens
    // before the record is written, so the third image stays the healthy one.
    writeFileSync(recoveryPath(current, second.sha512), 'other bytes');
    await assert.rejects(acknowledge('second', '1.1.0'), /recovery bytes disagree/);
    assert.deepEqual((await readHealth(current))?.healthy, third);
  });

  // The limit is 4096 bytes, so 4097 spaces fail on their size before anything is parsed.
  for (const [fault, text, message] of [
    ['too large', ' '.repeat(4097), /oversized/],
    ['of another version', '{"schemaVersion":2}', /invalid/],
    ['broken', '{"schema', /invalid/],
  ] as const) {
    test(`a record of healthy images that is ${fault} is refused`, async () => {
      writeFileSync(healthPath(current), text);
      await assert.rejects(readHealth(current), message);
    });
  }

  describe('an installation', () => {
    // The download holds 15 bytes, while the wanted digest is that of its first six, so the
    // default size takes exactly the right part.
    const prepare = async (size = 6, changes = {}) => {
      const path = join(folder, 'download');
      writeFileSync(path, 'second and more');
      const wanted = join(folder, 'wanted');
      writeFileSync(wanted, 'second');
      return prepareAppImageInstallation({
        current,
        expectedCurrent: await releaseDigest(current),
        candidate: { path, size, sha512: await releaseDigest(wanted), version: '1.1.0' },
        allowUnacknowledged: true,
        ...changes,
      });
    };

    test('that is given back changes nothing', async () => {
      const prepared = await prepare();
      await assert.rejects(acquireAppImageLease(current));
      await prepared.release();
      assert.equal(readFileSync(current, 'utf8'), 'first');
      assert.ok(!readdirSync(folder).some((name) => name.includes('staged')));
      const again = await prepare();
      await again.commit();
      await again.release();
      assert.equal(readFileSync(current, 'utf8'), 'second');
    });

    test('is refused for a short download, another image and one that never worked', async () => {
      // Fifteen bytes are read, and the next read gives none though 85 are still wanted.
      await assert.rejects(prepare(100), /ended before authenticated size/);
      // Seven bytes include the space after the word, so the digest differs. A refusal must also
      // give back the lease, or the next preparation would fail on the lock.
      await assert.rejects(prepare(7), /bytes disagree/);
      await assert.rejects(prepare(6, { expectedCurrent: 'other' }), /changed since/);
      await assert.rejects(prepare(6, { allowUnacknowledged: false }), /does not name/);
      const prepared = await prepare();
      // A directory under the same name has another inode, which commit notices before it renames
      // anything.
      rmSync(current);
      mkdirSync(current);
      await assert.rejects(prepared.commit(), /changed while/);
      await prepared.release();
    });
  });
});
