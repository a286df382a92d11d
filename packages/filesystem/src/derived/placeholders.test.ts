/*
 * Follows large-file placeholders on a real disk: they are found, announced to a subscriber, and
 * replaced by their bytes from an object store. The steps depend on their order, since filling
 * `scan.stl` ends its pending state.
 */
import { join } from 'node:path';
import { readFile } from 'node:fs/promises';
import { sha256Hex } from '@zorlen/core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder } from '../fixtures/folders.ts';
import { InternalAuthority } from '../served/internal-authority.ts';

const scan = 'solid scan'.repeat(1000);
/**
 * The text is ASCII, so its length in characters, 10000, is also its size in bytes.
 */
const object = { oid: sha256Hex(new TextEncoder().encode(scan)), size: scan.length };
const placeholder = `version https://git-lfs.github.com/spec/v1\noid sha256:${object.oid}\nsize ${object.size}\n`;

test('a file whose bytes are still to come is told apart, and gets them unless somebody wrote there', async () => {
  const folder = await temporaryFolder();
  const { oid } = object;
  // The placeholder has 130 bytes, within the 126 to 144 that are possible. `part.kcl` has the
  // same size but not the form, while `notes.md` is too long at 152. The object lies under folders
  // named by the first two pairs of its hash's digits.
  await fill(folder, {
    'scan.stl': placeholder,
    'notes.md': `${placeholder}\nThis is how it looks.`,
    'part.kcl': 'x'.repeat(placeholder.length),
    [`.git/lfs/objects/${oid.slice(0, 2)}/${oid.slice(2, 4)}/${oid}`]: scan,
  });
  const authority = new InternalAuthority({ directory: await temporaryFolder() });
  onTestFinished(() => authority.close());
  authority.admit(folder, { largeObjectStore: join(folder, '.git/lfs/objects') });
  const asked = vi.fn();
  authority.pending.subscribe(asked);
  const view = authority.executorViewFor(folder);
  const paths = ['scan.stl', 'notes.md', 'part.kcl', 'none'];
  expect(await view.pendingPaths!(paths)).toEqual(['scan.stl']);
  expect(asked).toHaveBeenCalledExactlyOnceWith({ root: folder, paths: ['scan.stl'] });

  const files = authority.open(folder);
  const bytes = new TextEncoder().encode(placeholder);
  // A file with other content and a missing one are both refused with `false`, not an error.
  expect(await files.fillPlaceholder('part.kcl', bytes, object)).toBe(false);
  expect(await files.fillPlaceholder('none', bytes, object)).toBe(false);
  expect(await files.fillPlaceholder('scan.stl', bytes, object)).toBe(true);
  expect(await readFile(join(folder, 'scan.stl'), 'utf8')).toBe(scan);
  expect(await view.pendingPaths!(paths)).toEqual([]);
});
