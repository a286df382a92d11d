/* oxlint-disable no-underscore-dangle, triple-slash-reference -- the library has such names and no types */
/// <reference path="./ucum-lhc.d.ts" />
import { UcumLhcUtils, type Unit } from '@lhncbc/ucum-lhc';
import { messageOf } from '@zorlen/core';
import type { ProviderDimension, QuantityResult } from '@zorlen/types';
import { withoutRoundingNoise } from './numbers.ts';
import { invalid, success } from './results.ts';

/** What the unit library tells of one code. */
export interface ProviderUnitFacts {
  readonly arbitrary: boolean;
  readonly dimension: ProviderDimension;
  readonly magnitude: number;
  readonly special: boolean;
}

// Its tables take 30 ms to build, so they wait for the first unit; its modules alone load in 12 ms.
let library: UcumLhcUtils | undefined;

function loadedLibrary(): UcumLhcUtils {
  library ??= new UcumLhcUtils();
  return library;
}

export function inspectProviderUnit(code: string): QuantityResult<ProviderUnitFacts> {
  const unit = readUnit(code);
  if (typeof unit === 'string') return invalid('UNIT_INVALID', unit);
  const magnitude = hasZeroFactor(code) ? 0 : unit.magnitude_;
  if (!magnitude || !Number.isFinite(magnitude)) {
    return invalid('UNIT_INVALID', 'UCUM provider returned no finite non-zero unit scale.');
  }
  return success({
    arbitrary: unit.isArbitrary_,
    dimension: dimensionOf(unit),
    magnitude: withoutRoundingNoise(magnitude),
    special: unit.isSpecial_,
  });
}

/**
 * Gives the unit, or text that tells what is wrong with the code. The library's own checking call
 * prints whatever its parser throws, so the parser is asked directly.
 */
function readUnit(code: string): Unit | string {
  try {
    const [unit, readAs, messages] = loadedLibrary().uStrParser_.parseString(code, 'validate');
    if (unit && readAs === code) return unit; // for "pound" it answers with the unit it suggests
    return messages.join(' ') || 'UCUM provider returned no unit metadata.';
  } catch (error) {
    // A TypeError is the library's own slip, on "()" or "toString".
    return error instanceof TypeError ? `${code} is not a valid UCUM code.` : messageOf(error);
  }
}

/** The library skips a factor 0: it reads "0.5.m" (nought times five metres) as 5 m. */
function hasZeroFactor(code: string): boolean {
  return /(?:^|[./(])0+(?:$|[./)])/.test(code);
}

function dimensionOf(unit: Unit): ProviderDimension {
  const [length, time, mass, angle, temperature, charge, luminousIntensity] =
    unit.dim_?.dimVec_ ?? [];
  return Object.freeze({
    length: exponent(length),
    time: exponent(time),
    mass: exponent(mass),
    angle: exponent(angle),
    temperature: exponent(temperature),
    charge: exponent(charge),
    luminousIntensity: exponent(luminousIntensity),
    // UCUM defines an equivalent as a mole; the library counts the two apart.
    amountOfSubstance: exponent(unit.moleExp_ + unit.equivalentExp_),
  });
}

/** The library gives -0 for some units with negative exponents. */
function exponent(value: number | undefined): number {
  return value || 0;
}

/** Converts with the units' offsets, as readings of a temperature need it. */
export function convertWithProvider(
  from: string,
  value: number,
  to: string,
): QuantityResult<number> {
  const result = loadedLibrary().convertUnitTo(from, value, to, { suggest: false });
  if (result.status !== 'succeeded' || result.toVal === null) {
    return invalid('DIMENSION_MISMATCH', result.msg.join(' ') || 'Units are not convertible.');
  }
  return success(
    result.toUnit?.isSpecial_ === true
      ? withoutOffsetNoise(result.toVal)
      : withoutRoundingNoise(result.toVal),
  );
}

/** 68 °F would be 20.000000000000057 °C: the way through 293 kelvin leaves noise of that size. */
function withoutOffsetNoise(value: number): number {
  return Number(value.toFixed(10));
}
