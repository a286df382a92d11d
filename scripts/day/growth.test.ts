/*
 * Checks the growth rule on short series.
 */
import { expect, test } from 'vitest';
import { hasGrown } from './growth.ts';

// Eight figures lose their first two, then split into pairs: 10 11, 12 13, 14 15 rise throughout.
test.for([
  ['one more each round', [5, 9, 10, 11, 12, 13, 14, 15], true],
  ['a step that stays', [70, 70, 70, 70, 70, 90, 90, 90], false],
  ['what comes back at times', [5, 9, 12, 10, 14, 11, 15, 12], false],
  ['what is loaded at first', [5, 40, 60, 60, 60, 60, 60, 60], false],
  ['too few rounds to tell', [5, 6, 7, 8, 9, 10, 11], false],
] as const)('growth: %s', ([, figures, isGrowth]) => {
  expect(hasGrown(figures)).toBe(isGrowth);
});
