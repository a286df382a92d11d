/*
 * Checks the bend arithmetic against values worked out by hand. Allowance, deduction and developed
 * length come first, then a table of refusals matched by their messages, then how a `Bend`
 * compares and prints itself. The cases share one sheet of radius 2 and thickness 2, spread into
 * the options where a K-factor or an angle is added.
 */
import { describe, expect, test } from 'vitest';
import { Axis, Bend, bendAllowance, bendDeduction, developedLength, K_FACTOR } from '../index.ts';
import { _checkValues } from './lengths.ts';

const { PI } = Math;
const sheet = { radius: 2, thickness: 2 };

test('lengths follow the layer that keeps its own', () => {
  // The layer that keeps its length has the radius 2 + 0.5 * 2 = 3, so a quarter turn of it is 3 *
  // PI / 2, about 4.712.
  expect(bendAllowance(90, { ...sheet, kFactor: 0.5 })).toBeCloseTo((PI / 2) * 3, 12);
  expect(bendAllowance(180, sheet)).toBeCloseTo(PI * (2 + 2 * K_FACTOR), 12);
  // The two setbacks make 2 * (2 + 2) * tan(45 degrees) = 8, and the arc of 4.712 comes off, which
  // leaves about 3.288. The next line takes that from 30 + 25.
  expect(bendDeduction(90, { ...sheet, kFactor: 0.5 })).toBeCloseTo(8 - (3 * PI) / 2, 12);
  expect(developedLength(30, 25, { ...sheet, kFactor: 0.5 })).toBeCloseTo(51.712389, 6);
  const [right, half] = [90, 45].map((angle) => bendDeduction(angle, { radius: 1, thickness: 1 }));
  expect(developedLength(30, 25, 40, { angle: [90, 45], radius: 1, thickness: 1 })).toBeCloseTo(
    95 - right! - half!,
    12,
  );
});

describe('refuses', () => {
  // Where a call of `developedLength` is refused in the name of `bendDeduction`, the value was
  // passed on and only checked when the first bend was worked out.
  const cases: [message: string, attempt: () => unknown][] = [
    ['developedLength: give at least two legs', () => developedLength(30, sheet)],
    [
      'developedLength: 3 legs need 2 angles, got 1',
      () => developedLength(30, 25, 40, { ...sheet, angle: [90] }),
    ],
    ['developedLength: the legs must be positive (got -5)', () => developedLength(30, -5, sheet)],
    [
      'bendDeduction: the angle must be above 0 and below 180 degrees (got 180)',
      () => developedLength(30, 25, { ...sheet, angle: 180 }),
    ],
    ['bendDeduction: the radius must be positive (got undefined)', () => developedLength(30, 25)],
    [
      'bendDeduction: the K-factor must be between 0 and 1 (got 1.5)',
      () => bendDeduction(90, { ...sheet, kFactor: 1.5 }),
    ],
    [
      "bendDeduction() got an unexpected option 'k_factor'; did you mean 'kFactor'? (the options are camelCase)",
      () => bendDeduction(90, { ...sheet, k_factor: 1 } as never),
    ],
    [
      'bendAllowance: the angle must be above 0 and below 360 degrees (got 360)',
      () => bendAllowance(360, sheet),
    ],
    [
      'fold: the angle must be above 0 and at most 180 degrees (got 180.0001)',
      () => _checkValues('fold', 180.0001, 1, 1, 0),
    ],
    [
      'fold: the thickness must be positive (got NaN)',
      () => _checkValues('fold', 180, 1, Number.NaN, 0),
    ],
  ];
  test.each(cases)('%s', (message, attempt) => {
    expect(attempt).toThrow(message);
  });
});

test('bends are compared by value, and tell what they are', () => {
  // Built anew on each call, so that equality can't come from sharing one object.
  const axis = () => new Axis([0, 0, 1], [1, 0, 0]);
  const bend = new Bend(90, 2, 2, 0.5, 10, axis());
  expect(String(bend)).toBe(
    'Bend(angle=90, radius=2, thickness=2, kFactor=0.5, length=10, allowance=4.71239)',
  );
  expect(String(new Bend(90, 2, 2, 0.5, 10, null, null, 'up'))).toMatch(/=4.71239, up\)$/);
  expect(bend.equals(new Bend(90, 2, 2, 0.5, 10, axis()))).toBe(true);
  expect(bend.equals(new Bend(90, 2, 2, 0.5, 10, new Axis([0, 0, 1], [0, 1, 0])))).toBe(false);
  expect(bend.equals(new Bend(90, 2, 2, 0.5, 10))).toBe(false);
});
