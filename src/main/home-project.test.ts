/*
 * Runs the choice of the home project against real temporary folders, one for each situation. A
 * row gives the folders and files that exist, the folder of the program and the expected project.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { ensureHomeProject } from './home-project.ts';

for (const [situation, folders, files, program, project] of [
  ['among the documents', ['Documents'], [], 'src', 'Documents/Qiv'],
  ['where it was before', ['Documents', 'Qiv'], [], 'src', 'Qiv'],
  ['beside a program of one file', ['Documents'], ['Qiv'], 'src', 'Documents/Qiv'],
  ['outside of the program', ['Documents', 'Qiv'], [], 'Qiv', 'Documents/Qiv'],
  ['outside of a program among the documents', ['Documents/Qiv'], [], 'Documents/Qiv', 'Qiv'],
  ['beside the program where nobody has documents', ['Qiv'], [], 'Qiv', 'Qiv models'],
] as const) {
  test(`the home project lies ${situation}`, () => {
    const home = mkdtempSync(join(tmpdir(), 'qiv-home-'));
    onTestFinished(() => rmSync(home, { recursive: true }));
    // Recursive, because a row may name "Documents/Qiv" without its parent.
    for (const folder of ['src', ...folders]) mkdirSync(join(home, folder), { recursive: true });
    for (const file of files) writeFileSync(join(home, file), '');
    const otherName = join(home, 'src', 'other-name'); // as "qiv" is for "Qiv" on some systems
    // The program is passed by a path that differs from its folder's, so comparing paths as text
    // would not notice that both are the same folder.
    symlinkSync(join(home, program), otherName);
    const start = () => ensureHomeProject(home, otherName);
    assert.equal(start(), join(home, project));
    // The first call made or found the folder; the second must not move on to another place.
    assert.equal(start(), join(home, project)); // found again
  });
}
