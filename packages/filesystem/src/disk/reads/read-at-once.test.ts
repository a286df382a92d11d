/*
 * Reads a small project folder synchronously, as the consumer "executor", and checks what is shown
 * and what is refused. Links inside the root are followed, and those that lead out of it or to
 * hidden entries are not.
 */
import { codeOf } from '@zorlen/core';
import { expect, test } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { readAtOnce } from './read-at-once.ts';

test('reads what the consumer may see, and nothing that a link hides or that lies outside', async () => {
  const folder = await temporaryFolder();
  await fill(folder, {
    'secret.txt': 'secret',
    'root/.git/config': 'secret',
    'root/parts/lid.js': 'lid',
    'root/same': { link: 'parts' },
    'root/out.txt': { link: '../secret.txt' },
    'root/up': { link: '..' },
    'root/shown': { link: '.git/config' },
  });
  const { stat, readFile } = readAtOnce(`${folder}/root`, { consumer: 'executor' });
  expect(new TextDecoder().decode(readFile('same/lid.js'))).toBe('lid');
  expect([stat('parts/lid.js'), stat('parts')]).toMatchObject([
    { type: 'file', size: 3 },
    { type: 'dir' },
  ]);
  // "shown" has an admissible name but a hidden real path, hence a code other than that of
  // ".git/config".
  const refusals = {
    'parts/missing.js': 'ENOENT',
    'out.txt': 'ENOENT',
    'up/secret.txt': 'ENOENT',
    shown: 'ELOOP',
    '.git/config': 'ENOENT',
  };
  for (const [path, code] of Object.entries(refusals)) {
    expect(stat(path)).toBeUndefined();
    // The read throws synchronously, and Promise.try turns that into a rejection to catch.
    const failure = await Promise.try(() => void readFile(path)).catch((error: Error) => error);
    expect([path, codeOf(failure)]).toEqual([path, code]);
    expect(String(failure)).not.toContain(folder);
  }
  expect(() => readFile('parts')).toThrow('EISDIR');
});
