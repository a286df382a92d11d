/*
 * Pins down when a comparison passes, fails or stays undecided, and how its message puts the
 * numbers. Each case goes through `judge`, which fills in the same tolerance and rounding and
 * keeps just the status and the message.
 */
import { expect, test } from 'vitest';
import { compare } from './finding.ts';

const judge = (
  actual: number,
  expected: object,
  mesh: { accuracy: number; isCoarse?: boolean } = { accuracy: 0 },
) => {
  const comparison = { what: 'The length', unit: ' mm', tolerance: 0.01, rounding: 1e-6 };
  const { status, diagnostic } = compare({ ...comparison, actual, expected, ...mesh });
  return [status, diagnostic?.message];
};

test('a limit that is just met says nothing where the mesh is coarse', () => {
  const usual = { accuracy: 0.02 };
  const coarse = { accuracy: 0.5, isCoarse: true };
  const unknown = { accuracy: Infinity, isCoarse: true };
  expect(judge(0.2, { atLeast: 0.2 }, usual)).toEqual(['passed', undefined]);
  // Met by 0.6, which is more than the accuracy of 0.5; the limit of 5.3 below is met by only 0.3.
  expect(judge(5, { atLeast: 4.4 }, coarse)).toEqual(['passed', undefined]);
  expect(judge(5, { value: 5 }, coarse)).toEqual(['passed', undefined]);
  expect(judge(5, { atMost: 5.3 }, coarse)).toEqual([
    'inconclusive',
    'The length is 5 mm, and should be at most 5.3 mm. The mesh of bent surfaces is only accurate to 0.5 mm, so this is not decided.',
  ]);
  expect(judge(5, { value: 5 }, unknown)).toEqual([
    'inconclusive',
    expect.stringContaining('Nobody knows how accurate the mesh of bent surfaces is'),
  ]);
});

test('numbers are told apart from what they should be', () => {
  expect(judge(1500.04, { value: 1500 })).toEqual([
    'failed',
    'The length is 1500.04 mm, but should be 1500 mm ± 0.01 mm: 0.04 mm too much.',
  ]);
  // Five digits would give 1500.1, which is the limit itself, so a sixth is shown.
  expect(judge(1500.123456789, { atMost: 1500.1 })[1]).toMatch(/^The length is 1500\.12 mm/);
});
