/*
 * Tests that branchNamedBy and problemOfName agree with isBranchName, the rule of the history
 * itself. Fixed examples come first, then a sweep over awkward pieces, then names that collide
 * with existing ones.
 */
import { expect, test } from 'vitest';
import { isBranchName } from '../../../packages/revisions/src/history/branches.ts';
import { branchNamedBy, problemOfName } from './branch-name.ts';

test.for([
  ['Taller roof?', 'Taller-roof'],
  ['wall: 3 mm … or "4"', 'wall-3-mm-…-or-"4"'],
  ['..a..b//c/.d@{e~f^g*[h]\\i\u0007.', 'a-b-c-d-e-f-g-h]-i'],
  ['lid.lock/v1.2.lock.', 'lid-lock/v1.2-lock'],
  ['?? -/. ~', ''],
])('“%s” calls a branch “%s”', ([words, name]) => {
  expect(branchNamedBy(words!)).toBe(name);
});

test('whatever is typed, the history takes what comes of it, or the dialog says why not', () => {
  const pieces = [...'a. /-~^:?*[\\@{\u0007\u00a0ä', '.lock', 'HEAD', 'conflicts', '..', '//'];
  // Counts in base 22, one digit for each piece, which gives 10,648 strings of three pieces.
  // Number 23 has the digits 1, 1 and 0 and so spells "..a".
  for (let number = 0; number < pieces.length ** 3; number += 1) {
    const digits = [number, number / pieces.length, number / pieces.length ** 2];
    const name = branchNamedBy(
      digits.map((one) => pieces[Math.floor(one) % pieces.length]).join(''),
    );
    // The name stands on both sides so that a failure shows which one it was.
    expect([name, isBranchName(name)]).toEqual([name, problemOfName(name, []) === undefined]);
  }
});

test('a name that is taken is told, also where Git needs it for a folder', () => {
  const taken = ['main', 'roof/taller'];
  // "roof" is refused because "roof/taller" needs it as a folder, while "mainly" merely begins
  // with the same letters as "main".
  const areFree = ['main', 'main/roof', 'roof', 'mainly'].map(
    (name) => !problemOfName(name, taken),
  );
  expect(areFree).toEqual([false, false, false, true]);
  // Each "ä" takes two bytes in UTF-8, so 126 of them make 252, above the limit of 250.
  expect(problemOfName('ä'.repeat(126), taken)).toBe('Use fewer words.');
});
