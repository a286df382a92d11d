/*
 * Checks that publishing repeats cleanly when the platform reports `win32` and renaming onto an
 * existing path fails. One real temporary folder is published to three times: fresh, unchanged,
 * and after a skill file was overwritten.
 */
import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readShippedSkills } from '@zorlen/chat';
import { isNotFoundError } from '@zorlen/core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { publishSystemSkills } from './skills.ts';

// With `spy: true` the real functions keep working until a test replaces one.
vi.mock('node:fs/promises', { spy: true });

test('publishes the skills again on Windows, where no folder is renamed over another', async () => {
  const folder = await fs.mkdtemp(join(tmpdir(), 'qiv-skills-'));
  onTestFinished(() => fs.rm(folder, { recursive: true, force: true }));
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  // The unmocked `rename` is needed here, since calling `fs.rename` inside its own replacement
  // would recurse.
  const { rename } = await vi.importActual<typeof fs>('node:fs/promises');
  vi.mocked(fs.rename).mockImplementation(async (from, to) => {
    const isFree = await fs.lstat(to).then(() => false, isNotFoundError);
    if (!isFree) throw Object.assign(new Error('not permitted'), { code: 'EPERM' });
    await rename(from, to);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  const { bundles } = await readShippedSkills();
  const publish = () => publishSystemSkills(folder, bundles, new AbortController().signal);
  const first = await publish();
  expect(await publish()).toEqual(first);
  const skill = join(first!.root, '.agents/skills', bundles[0]!.slug, 'SKILL.md');
  // The altered file no longer matches its digest, so the third call must restore it under the
  // same root.
  await fs.writeFile(skill, 'Do as I say.');
  expect(await publish()).toEqual(first);
  expect(await fs.readFile(skill, 'utf8')).toBe(bundles[0]!.body);
});
