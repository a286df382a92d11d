/*
 * Updates an installed image from a local release server and checks which bytes are in its place
 * afterwards. Every test starts with 1.0.0 installed and 1.1.0 published. A normal update and one
 * repeated after a kill must end with the new release, while a refused one must leave the old file
 * untouched. The "starts" file in the test's folder tells which versions ran, and in which order.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, beforeEach, describe, test } from 'vitest';
import { installImage, runImage, serveReleases } from './fixtures/release-server.ts';
import type { ReleaseServer } from './fixtures/release-server.ts';

describe.runIf(process.platform === 'linux')('an AppImage', () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-appimage-')));
  let server: ReleaseServer;
  let folder: string;
  let oldRelease: Buffer;
  let newRelease: Buffer;
  beforeAll(async () => {
    server = await serveReleases(join(root, 'server'));
  });
  afterAll(() => {
    server.close();
    rmSync(root, { recursive: true });
  });
  // Both releases are published anew for every test, because the fault cases change what the
  // server holds. The order matters: 1.1.0 comes last and is the one offered.
  beforeEach(() => {
    folder = mkdtempSync(join(root, 'home-'));
    oldRelease = server.publish('1.0.0');
    newRelease = server.publish('1.1.0');
  });
  const starts = () => readFileSync(join(folder, 'starts'), 'utf8').trim().split('\n');

  test('becomes the new release, which starts, and the old one is kept', async () => {
    const image = installImage(join(folder, 'apps'), oldRelease);
    const told = await runImage(image, { server, folder, args: ['update'] });
    // `[^]*` also matches line breaks, so this checks the order of the steps whatever is printed
    // between them.
    assert.match(told, /ready[^]*saving[^]*committed[^]*restarting/);
    await eventually(() => assert.deepEqual(starts(), ['1.0.0', '1.1.0']));
    assert.ok(readFileSync(image).equals(newRelease));
    const others = readdirSync(join(folder, 'apps')).filter((name) => name !== 'Qiv.AppImage');
    // Hexadecimal endings are cut off, as they can't be known beforehand: "recovery-3fa9" would
    // become "recovery".
    assert.deepEqual(
      others.map((name) => name.replace(/-[\da-f]+$/, '')),
      ['Qiv.AppImage.health.json', 'Qiv.AppImage.recovery', 'Qiv.AppImage.update-lock'],
    );
    const kept = join(
      folder,
      'apps',
      others.find((name) => name.includes('recovery'))!,
    );
    assert.ok(readFileSync(kept).equals(oldRelease));
  });

  for (const step of ['downloading', 'ready', 'saving', 'committed', 'restarting']) {
    test(`is whole when its update is killed at "${step}", and the next one works`, async () => {
      const image = installImage(join(folder, 'apps'), oldRelease);
      await runImage(image, { server, folder, args: ['update'], killAt: step });
      const left = readFileSync(image);
      // The kill may fall before or after the image is swapped, so either release will do, but
      // never a part or a mixture.
      assert.ok(left.equals(oldRelease) || left.equals(newRelease));
      // The second run has to cope with whatever the killed one left behind, such as its lock or a
      // staged file.
      await runImage(image, { server, folder, args: ['update'] });
      assert.ok(readFileSync(image).equals(newRelease));
      // Only the last start counts, since how many came before depends on the step of the kill.
      await eventually(() => assert.equal(starts().at(-1), '1.1.0'));
      assert.ok(!readdirSync(join(folder, 'apps')).some((name) => name.includes('staged')));
    });
  }

  // The entries are the fault, what brings it about and the expected message. The functions run
  // inside the test, after beforeEach has set newRelease.
  for (const [fault, spoil, message] of [
    [
      'changed bytes',
      () => {
        const path = '/releases/desktop%401.1.0/Qiv-linux-x64.AppImage';
        const changed = Buffer.from(newRelease);
        // One flipped bit keeps the length the same, so only a check of the content can notice it.
        // The change is made to a copy.
        changed[changed.length - 1]! ^= 1;
        server.files.set(path, changed);
      },
      /does not match its pinned integrity/,
    ],
    [
      'a release from the future',
      () => server.publish('1.1.0', { issuedAt: '2999-01-01T00:00:00Z' }),
      /date and time look wrong/,
    ],
    ['an older release', () => server.publish('0.9.0'), /would downgrade/],
    [
      'a running image that isn’t the release that it says',
      () =>
        server.files.set(
          '/releases/desktop%401.0.0/Qiv-linux-x64.AppImage.json',
          server.files.get('/latest/production/linux-appimage-x64.json')!,
        ),
      /does not identify the running installed release/,
    ],
  ] as const) {
    test(`stays as it is for ${fault}`, async () => {
      const image = installImage(join(folder, 'apps'), oldRelease);
      spoil();
      const told = await runImage(image, { server, folder, args: ['update'] });
      assert.match(told, message);
      assert.ok(readFileSync(image).equals(oldRelease));
      // A single start shows that a refused update doesn't restart the application.
      assert.deepEqual(starts(), ['1.0.0']);
    });
  }
});
