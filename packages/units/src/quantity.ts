/*
 * Builds and checks quantities and gives them out deeply frozen. A request with a UCUM code enters
 * through createQuantity, and a finished record through validateQuantity. Both settle the unit
 * first and then meet in checkedQuantity, which checks the other members, freezes the result and
 * notes it in a WeakSet. A noted object passes validateQuantity at once, while a copy of it is
 * checked anew.
 */
import { deepFreeze, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { NumericRepresentation, Quantity, QuantityResult, QuantitySpace } from '@zorlen/types';
import { validateUnit } from './carried-units.ts';
import { getKindRule } from './kinds.ts';
import { invalid, refusal, success, unsupported } from './results.ts';
import { admitUnit } from './units.ts';

/** Origins that a point can be measured from. */
export const quantityReferences = Object.freeze({
  thermodynamicAbsoluteZero: 'urn:zorlen:quantity-reference:thermodynamic-absolute-zero',
});

export interface QuantityRequest {
  /**
   * Text belongs to the "decimal" representation, which keeps "1.50" as written; the others take a
   * number.
   */
  readonly value: number | string;
  readonly representation?: NumericRepresentation | undefined;
  /** A UCUM code. */
  readonly unit: string;
  readonly kind?: string | undefined;
  /**
   * Left out, it becomes "linear".
   */
  readonly space?: QuantitySpace | undefined;
  /**
   * A reference given here wins over the one that createQuantity would fill in.
   */
  readonly reference?: string | undefined;
  readonly assumptions?: readonly string[] | undefined;
  /** "declared-only" refuses a value whose meaning the caller doesn't declare in full. */
  readonly semanticMode?: 'default' | 'declared-only' | undefined;
}

/** A quantity that can be computed with. */
export type ExecutableQuantity = Quantity & { readonly value: number };

export function createQuantity(request: QuantityRequest): QuantityResult<Quantity> {
  if (!isPlainRecord(request)) {
    return invalid('METADATA_CONFLICT', 'Quantity request must be an object.');
  }
  // The default replaces only undefined, so a mode of null is refused below.
  const { value, representation, kind, space, assumptions, semanticMode = 'default' } = request;
  if (semanticMode !== 'default' && semanticMode !== 'declared-only') {
    return invalid('METADATA_CONFLICT', 'Semantic mode is unsupported.');
  }
  const kindRule = getKindRule(kind);
  // An unknown kind counts as a missing one, and an empty list of assumptions is allowed.
  if (semanticMode === 'declared-only' && (!kindRule || assumptions?.length)) {
    return refusal(
      'indeterminate',
      'SEMANTICS_UNRESOLVED',
      'Declared-only admission rejects inferred or missing semantics.',
    );
  }
  const unit = admitUnit(request.unit);
  if (unit.status !== 'success') return unit;
  // Both conditions are needed: a temperature that is an amount or a difference gets no origin.
  const isTemperaturePoint = space === 'point' && kindRule?.family === 'temperature';
  const reference =
    request.reference ??
    (isTemperaturePoint ? quantityReferences.thermodynamicAbsoluteZero : undefined);
  // The members go on as the caller gave them; checkedQuantity is what refuses a malformed one.
  return checkedQuantity(
    { value, representation, kind, space, reference, assumptions },
    unit.value,
  );
}

// What was checked is frozen, so it stays checked.
const checkedQuantities = new WeakSet<object>();

/** Checks a quantity record from anywhere and gives it back frozen, with a fresh unit. */
export function validateQuantity(quantity: unknown): QuantityResult<Quantity> {
  if (!isPlainRecord(quantity)) {
    return invalid('METADATA_CONFLICT', 'Quantity must be an object.');
  }
  // Membership goes by identity, so a spread or cloned quantity isn't found here and takes the
  // full way.
  if (checkedQuantities.has(quantity)) return success(quantity as unknown as Quantity);
  const unit = validateUnit(quantity.unit);
  return unit.status === 'success' ? checkedQuantity(quantity, unit.value) : unit;
}

/** Accepts only what can be computed with: decimal text is kept, but never executed. */
export function validateExecutableQuantity(quantity: unknown): QuantityResult<ExecutableQuantity> {
  const checked = validateQuantity(quantity);
  if (checked.status === 'success' && typeof checked.value.value !== 'number') {
    return unsupported(
      'REPRESENTATION_UNSUPPORTED',
      'Decimal quantities are preserved but not executable.',
    );
  }
  // The cast holds because a success with a text value has returned above, and a refusal carries
  // no value.
  return checked as QuantityResult<ExecutableQuantity>;
}

/** Makes the frozen quantity of a unit that was just admitted and members that may be anything. */
export function checkedQuantity(
  members: PlainRecord,
  unit: Quantity['unit'],
): QuantityResult<Quantity> {
  // Members that are undefined count as left out. The value has no entry in memberChecks, because
  // what it may be depends on the representation, which has to be sound first.
  const malformed = Object.entries(memberChecks).find(
    ([name, isSound]) => members[name] !== undefined && !isSound(members[name]),
  );
  if (malformed) return invalid('METADATA_CONFLICT', `Quantity ${malformed[0]} is malformed.`);
  const { value, representation, kind, space, reference, assumptions, numericProvenance } =
    members as Partial<Quantity>;
  if (!fitsRepresentation(value, representation)) {
    return invalid(
      'REPRESENTATION_UNSUPPORTED',
      `Quantity value is not ${representation === undefined ? 'a finite number' : `a ${representation} number`}.`,
    );
  }
  // A condition that is false spreads to nothing, so absent members leave no key. The assumptions
  // and the provenance are copied, or the freeze would reach the caller's own objects.
  const quantity: Quantity = deepFreeze({
    value,
    ...(representation !== undefined && { representation }),
    unit,
    ...(kind !== undefined && { kind }),
    space: space ?? 'linear',
    ...(reference !== undefined && { reference }),
    assumptions: [...(assumptions ?? [])],
    ...(numericProvenance !== undefined && { numericProvenance: { ...numericProvenance } }),
  });
  // Noted only after all checks and the freeze, since validateQuantity trusts every object in the
  // set.
  checkedQuantities.add(quantity);
  return success(quantity);
}

const isText = (value: unknown) => typeof value === 'string';
const isOneOf =
  (...names: string[]) =>
  (value: unknown) =>
    names.includes(value as string);

const memberChecks: Record<string, (value: unknown) => boolean> = {
  representation: isOneOf('decimal', 'binary64', 'safe-integer'),
  kind: isText,
  space: isOneOf('linear', 'point', 'difference'),
  reference: isText,
  assumptions: (value) => Array.isArray(value) && value.every(isText),
  numericProvenance: (value) =>
    isPlainRecord(value) &&
    isText(value.source) &&
    Number.isFinite(value.factor) &&
    value.behavior === 'binary64-rounded',
};

function fitsRepresentation(
  value: unknown,
  representation: NumericRepresentation | undefined,
): value is number | string {
  if (representation === 'decimal') {
    // Takes "0", "-3" and "1.50", but not "007", ".5", "+1" or "1e5".
    return typeof value === 'string' && /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/.test(value);
  }
  // These Number checks don't convert, so the text "1" fails like NaN and Infinity do.
  return representation === 'safe-integer' ? Number.isSafeInteger(value) : Number.isFinite(value);
}
