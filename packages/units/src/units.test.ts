/*
 * Checks which unit codes are admitted, with what scale and dimension, which are refused with what
 * message, and how a carried unit is checked again. Each test also fails if anything reaches the
 * console.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { admitUnit, validateUnit } from './index.ts';
import { unitLimits } from './units.ts';

/**
 * The spy still lets output through, and one at module level covers all tests.
 */
const printed = vi.spyOn(console, 'log');
afterEach(() => expect(printed).not.toHaveBeenCalled());

function admitted(code: string) {
  const unit = admitUnit(code);
  if (unit.status !== 'success') throw new Error(unit.diagnostic.message);
  return unit.value;
}

// Scales are compared exactly. "g/cm3" is 1 g over 1e-6 m³, so 1,000,000: mass counts in grams
// here. "1000.mm" gives 1000 × 0.001 = 1, and its factor is the largest number that the limit lets
// pass.
test.for<[code: string, scale: number, sameAs: string]>([
  ['mm', 0.001, 'm'],
  ['[in_i]', 0.0254, 'm'],
  ['g/cm3', 1_000_000, 'kg/m3'],
  ['A.s', 1, 'C'],
  ['deg', 0.017453292519943295, '1'],
  ['eq', 6.0221367e23, 'mol'],
  ['Cel', 1, 'K'],
  ['1000.mm', 1, 'm'],
])('admits %s with the scale %d and the dimension of %s', ([code, scale, sameAs]) => {
  expect(admitted(code).scale).toBe(scale);
  expect(admitted(code).dimension).toEqual(admitted(sameAs).dimension);
});

// Both have scale 1 and the same dimension, so only the classification keeps the offset from being
// lost.
test('tells a scale with an offset from a linear one', () => {
  expect(admitted('Cel').classification).toBe('affine-point');
  expect(admitted('K').classification).toBe('linear');
});

const blank = 'UCUM code must be a non-empty string without surrounding space.';
const tooLong = 'UCUM code exceeds the supported byte limit.';
const tooLarge = 'UCUM exponent exceeds the supported magnitude.';
const annotated = 'UCUM annotations are preserved but not executable.';
const special = 'This special UCUM unit is outside the execution profile.';
const scaleless = 'UCUM provider returned no finite non-zero unit scale.';

// Some rows pin the order of the checks. 128 "µ" take 256 bytes, and the braces make 258, so the
// size is refused before the annotation is seen. "km1000" passes the exponent limit, but 1000 to
// the power 1000 is no finite number. "2.Cel" is refused because only the exact code "Cel" is
// listed.
test.for<[code: unknown, diagnostic: string, message: string]>([
  [undefined, 'UNIT_INVALID', blank],
  ['', 'UNIT_INVALID', blank],
  ['mm ', 'UNIT_INVALID', blank],
  ['\nmm', 'UNIT_INVALID', blank],
  [`{${'µ'.repeat(unitLimits.codeBytes / 2)}}`, 'RESOURCE_LIMIT', tooLong],
  ['m{wall}', 'UNIT_UNSUPPORTED', annotated],
  ['m9007199254740993', 'RESOURCE_LIMIT', tooLarge],
  ['m-1001', 'RESOURCE_LIMIT', tooLarge],
  ['km1000', 'UNIT_INVALID', scaleless],
  ['0.5.m', 'UNIT_INVALID', scaleless],
  ['[iU]', 'UNIT_UNSUPPORTED', 'Arbitrary UCUM units are outside the execution profile.'],
  ['[pH]', 'UNIT_UNSUPPORTED', special],
  ['[degRe]', 'UNIT_UNSUPPORTED', special],
  ['2.Cel', 'UNIT_UNSUPPORTED', special],
  ['MM', 'UNIT_INVALID', 'MM is not a valid UCUM code.'],
  ['m m', 'UNIT_INVALID', 'Blank spaces are not allowed in unit expressions.'],
  ['pound', 'UNIT_INVALID', 'The UCUM code for pound is [lb_av].\nDid you mean [lb_av]?'],
  ['toString', 'UNIT_INVALID', 'toString is not a valid UCUM code.'],
  ['()', 'UNIT_INVALID', '() is not a valid UCUM code.'],
])('refuses %j', ([code, diagnostic, message]) => {
  expect(admitUnit(code)).toMatchObject({ diagnostic: { code: diagnostic, message } });
});

test('a carried unit is replaced by a fresh one, unless it was changed', () => {
  const unit = admitted('mm');
  expect(validateUnit(structuredClone(unit))).toEqual({ status: 'success', value: unit });
  // Each change touches one field and leaves the code "mm", so every field must be compared by
  // itself. Even an added dimension key of 0 counts as a conflict.
  const changes: object[] = [
    { scale: 1 },
    { profile: 'another' },
    { classification: 'affine-point' },
    { dimension: admitted('s').dimension },
    { providerDimension: { ...unit.providerDimension, extra: 0 } },
  ];
  for (const change of changes) {
    expect(validateUnit({ ...unit, ...change })).toMatchObject({
      diagnostic: { message: 'Quantity metadata conflicts with UCUM admission.' },
    });
  }
});
