/*
 * Decides whether a unit record from outside can be believed by working it out again from its code
 * or, for derived units, its expression. The carried fields are only compared with that result;
 * what is returned comes from the recomputation, not from the input.
 */
import { deepFreeze, isEqual, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { AdmittedUnit, DerivedUnit, QuantityResult } from '@zorlen/types';
import { evaluateExpression } from './derived-units.ts';
import { invalid, success } from './results.ts';
import { admitUnit, unitProfile } from './units.ts';

/** Re-checks the unit record that a stored or received quantity carries, and gives a fresh one. */
export function validateUnit(unit: unknown): QuantityResult<AdmittedUnit | DerivedUnit> {
  if (!isPlainRecord(unit) || typeof unit.classification !== 'string') {
    return invalid('METADATA_CONFLICT', 'Quantity unit metadata is malformed.');
  }
  if (unit.classification === 'derived') return validateDerivedUnit(unit);
  if (typeof unit.code !== 'string') {
    return invalid('METADATA_CONFLICT', 'Admitted unit metadata is malformed.');
  }
  const admitted = admitUnit(unit.code);
  // A refused code skips the comparison, and the refusal from admitUnit is returned unchanged.
  if (admitted.status === 'success' && !agrees(unit, admitted.value)) {
    return invalid('METADATA_CONFLICT', 'Quantity metadata conflicts with UCUM admission.');
  }
  return admitted;
}

function validateDerivedUnit(unit: PlainRecord): QuantityResult<DerivedUnit> {
  const evaluated = evaluateExpression(unit.expression);
  if (evaluated.status !== 'success') return evaluated;
  const { code, dimension, expression, scale } = evaluated.value;
  if (!agrees(unit, { profile: unitProfile, code, dimension, scale })) {
    return invalid('METADATA_CONFLICT', 'Derived unit metadata does not match its expression.');
  }
  const profile = unitProfile;
  // Built from the evaluated values and frozen deeply, so extra fields of the carried record are
  // dropped.
  return success(
    deepFreeze({ code, dimension, classification: 'derived', expression, scale, profile }),
  );
}

/**
 * Looks only at the expected fields. Others in the carried record are ignored and cause no
 * conflict.
 */
function agrees(carried: PlainRecord, expected: object): boolean {
  return Object.entries(expected).every(([name, value]) => isEqual(carried[name], value));
}
