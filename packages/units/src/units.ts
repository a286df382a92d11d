import type { AdmittedUnit, QuantityResult } from '@zorlen/types';
import { toSiDimension } from './dimensions.ts';
import { inspectProviderUnit } from './provider.ts';
import { invalid, success, unsupported } from './results.ts';

/** Names the rules that a unit was admitted under. */
export const unitProfile = 'qiv-json-structure-units-03-v1';

export const unitLimits = Object.freeze({
  codeBytes: 256,
  /** Far above any real exponent, and enough for factors such as that of "1000.mm". */
  exponentMagnitude: 1000,
});

/**
 * The temperatures on a scale with an offset. Réaumur is not among them: the unit library has 80 °Ré
 * as 168 °C.
 */
export const affinePointCodes: ReadonlySet<string> = new Set(['Cel', '[degF]']);

/** Decides whether the system works with a UCUM code, and tells what it needs to know of it. */
export function admitUnit(code: unknown): QuantityResult<AdmittedUnit> {
  if (typeof code !== 'string' || code === '' || code.trim() !== code) {
    return invalid(
      'UNIT_INVALID',
      'UCUM code must be a non-empty string without surrounding space.',
    );
  }
  if (new TextEncoder().encode(code).length > unitLimits.codeBytes) {
    return invalid('RESOURCE_LIMIT', 'UCUM code exceeds the supported byte limit.');
  }
  if (/\{[^}]*\}/.test(code)) {
    return unsupported('UNIT_UNSUPPORTED', 'UCUM annotations are preserved but not executable.');
  }
  if (code.match(/\d+/g)?.some((digits) => Number(digits) > unitLimits.exponentMagnitude)) {
    return invalid('RESOURCE_LIMIT', 'UCUM exponent exceeds the supported magnitude.');
  }

  const facts = inspectProviderUnit(code);
  if (facts.status !== 'success') return facts;
  const { arbitrary, dimension, magnitude, special } = facts.value;
  if (arbitrary) {
    return unsupported(
      'UNIT_UNSUPPORTED',
      'Arbitrary UCUM units are outside the execution profile.',
    );
  }
  if (special && !affinePointCodes.has(code)) {
    return unsupported(
      'UNIT_UNSUPPORTED',
      'This special UCUM unit is outside the execution profile.',
    );
  }
  return success(
    Object.freeze({
      code,
      dimension: toSiDimension(dimension),
      providerDimension: dimension,
      classification: special ? 'affine-point' : 'linear',
      scale: magnitude,
      profile: unitProfile,
    }),
  );
}
