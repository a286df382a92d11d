/*
 * Builds real folders and links in a temporary folder and asks a new `TrustedRoots` about them in
 * each test. The table covers paths as written and where links lead; the other tests cover time: a
 * root that leads nowhere yet, a list published again, and the moment before links are followed.
 * Some checks therefore follow `publish` without an await.
 */
import { mkdir, mkdtemp, realpath, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { TrustedRoots } from './trusted-roots.ts';

// a/b is trusted, and so is "chosen", which leads to elsewhere/target.
const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-roots-')));
afterAll(() => rm(folder, { recursive: true }));
// `a/bc` begins like the trusted `a/b` but lies beside it.
for (const path of ['a/b/c', 'a/bc', 'elsewhere/target/deep']) {
  await mkdir(join(folder, path), { recursive: true });
}
await symlink(join(folder, 'elsewhere/target'), join(folder, 'chosen'));
await symlink(join(folder, 'a/b/c'), join(folder, 'way-in'));
await symlink(join(folder, 'elsewhere'), join(folder, 'a/b/way-out'));

test.for([
  ['a/b', true],
  ['a/b/c/', true],
  ['a/b/c/not/there/yet', true],
  ['a/bc', false],
  ['a', false],
  ['a/b/../bc', false],
  ['way-in', true],
  ['a/b/way-out', false],
  ['a/b/way-out/new', false],
  ['chosen', true],
  ['chosen/deep', true],
  ['elsewhere/target/deep', true],
  ['elsewhere', false],
] as const)('%s: %s', async ([path, isTrusted]) => {
  const roots = new TrustedRoots();
  // `publish` resolves the paths, which drops the trailing slash.
  roots.publish([join(folder, 'a/b/'), join(folder, 'chosen')]);
  expect(await roots.isTrustedSettled(join(folder, path))).toBe(isTrusted);
  expect(roots.isTrusted(join(folder, path))).toBe(isTrusted);
});

test('trusts where a root leads once its drive is there', async () => {
  const drive = join(folder, 'drive');
  await symlink(drive, join(folder, 'to-drive'));
  const roots = new TrustedRoots();
  roots.publish([join(folder, 'to-drive')]);
  // The lookup fails while the drive is missing and leaves the root without a target, so the next
  // call follows the link again.
  expect(await roots.isTrustedSettled(drive)).toBe(false);
  await mkdir(drive);
  expect(await roots.isTrustedSettled(drive)).toBe(true);
});

test('trusts a root without a gap while other roots come, and where its link leads since', async () => {
  const link = join(folder, 'current');
  const [before, since] = [join(folder, 'a'), join(folder, 'elsewhere')];
  await symlink(before, link);
  const roots = new TrustedRoots();
  roots.publish([link]);
  expect(await roots.isTrustedSettled(before)).toBe(true);
  roots.publish([link, join(folder, 'new')]);
  // No await may come before this: the new entry still holds where the former one led.
  expect(roots.isTrusted(before)).toBe(true);
  await rm(link);
  await symlink(since, link);
  roots.publish([link]);
  expect(await roots.isTrustedSettled(since)).toBe(true);
  expect(roots.isTrusted(before)).toBe(false);
});

test('trusts a new root as it is written until its links are followed, and no relative one', async () => {
  const roots = new TrustedRoots();
  const linked = join(folder, 'chosen');
  const target = join(folder, 'elsewhere/target');
  roots.publish([linked, '.']);
  // Asked before the lookup can end, so the root counts as it is written.
  expect(roots.isTrusted(linked)).toBe(true);
  // `publish` turned the `.` into the working folder, but a relative path is refused when asked
  // about.
  expect(roots.isTrusted('.')).toBe(false);
  expect(await roots.isTrustedSettled(target)).toBe(true);
  roots.publish([]);
  expect(roots.isTrusted(linked)).toBe(false);
});
