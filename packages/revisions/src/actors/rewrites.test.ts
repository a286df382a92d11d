/*
 * Runs outcomeOf through a table of facts and answers, which pins down what takes precedence:
 * agreement comes before others having gone on, that comes before the person's answer, and the
 * person is asked where all three are lacking.
 */
import { expect, test } from 'vitest';
import { outcomeOf } from './rewrites.ts';

const [agreed, goneOn, open] = [{ isAgreed: true }, { hasOtherGoneOn: true }, {}];

test.each([
  ['the person is asked once', open, undefined, 'ask'],
  ['the side without it counts', open, true, 'replace'],
  ['the other side counts', open, false, 'merge'],
  ['somebody has gone on with what one side lacks', goneOn, undefined, 'merge'],
  ['they have gone on while the person was answering', goneOn, true, 'merge'],
  ['people have agreed elsewhere, so nobody is asked', agreed, undefined, 'replace'],
  [
    'they have agreed, and others went on before they heard',
    { ...agreed, ...goneOn },
    undefined,
    'replace',
  ],
  ['they have agreed, and a late answer says otherwise', agreed, false, 'replace'],
] as const)('after commits were taken out of a branch: %s', (_name, facts, isToCount, outcome) => {
  // Rows name just the facts that hold, so the others are filled in as false.
  const known = { isAgreed: false, hasOtherGoneOn: false, ...facts };
  expect(outcomeOf({ ...known, isToCount })).toBe(outcome);
});
