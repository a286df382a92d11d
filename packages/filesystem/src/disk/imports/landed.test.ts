/*
 * Checks the digests that measureLanded gathers while reading against those of git and sha256sum
 * for the same file, and that a size one byte off gives undefined.
 */
import { execFileSync } from 'node:child_process';
import { open, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../fixtures/folders.ts';
import { measureLanded } from './landed.ts';

test.each([
  ['an empty file', '', { contentKind: 'text', lineCount: 1 }],
  [
    'lines over several chunks',
    'line\n'.repeat(100_000),
    { contentKind: 'text', lineCount: 100_001 },
  ],
  ['binary bytes', `ab\0${'\n'.repeat(600)}`, { contentKind: 'binary' }],
])('measures %s', async (_, text, facts) => {
  const path = join(await temporaryFolder(), 'file');
  await writeFile(path, text);
  await using file = await open(path);
  const [blobOid, sha256] = [
    execFileSync('git', ['hash-object', '--no-filters', path], { encoding: 'utf8' }).trim(),
    execFileSync('sha256sum', [path], { encoding: 'utf8' }).slice(0, 64),
  ];
  // text.length counts UTF-16 units, which equal the bytes on disk only because these texts are
  // ASCII. One handle serves several measurements, so each has to begin at the first byte.
  expect(await measureLanded(file, text.length)).toEqual({ ...facts, blobOid, sha256 });
  expect(await measureLanded(file, text.length + 1)).toBeUndefined();
  if (text) expect(await measureLanded(file, text.length - 1)).toBeUndefined();
});
