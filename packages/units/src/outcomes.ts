import type { NumericRepresentation, Quantity, QuantityResult, SiDimension } from '@zorlen/types';
import {
  nameDerivedUnit,
  unitFactsOf,
  type BinaryOperator,
  type ExponentOperator,
  type UnitOperation,
} from './derived-units.ts';
import { derivedKind } from './kinds.ts';
import { checkedNumber, checkedScale } from './numbers.ts';
import { validateQuantity } from './quantity.ts';
import { invalid, success } from './results.ts';

// What an operation on quantities may result in: a quantity like the operands, one in a derived unit,
// or a plain number. Each result carries on what its operands rest on.

/** A plain number made from quantities. */
export interface Scalar {
  readonly value: number;
  readonly assumptions: readonly string[];
  readonly representation: NumericRepresentation | undefined;
}

/** The result of a sum: a quantity like the given one with another value. */
export function withValue(outcome: {
  quantity: Quantity;
  value: number;
  operands: readonly Quantity[];
  kind: string;
}): QuantityResult<Quantity> {
  const { quantity, operands, kind } = outcome;
  const representation = resultRepresentation(operands);
  const value = checkedNumber(outcome.value, representation, false);
  if (value.status !== 'success') return value;
  return validateQuantity({
    ...quantity,
    value: value.value,
    representation,
    kind,
    assumptions: mergeAssumptions(operands),
  });
}

/** The result of a product, quotient, power or root, in the unit that the operation makes. */
export function derived(outcome: {
  operator: BinaryOperator | ExponentOperator;
  left: Quantity;
  right?: Quantity;
  exponent?: number;
  value: number;
  dimension: SiDimension;
  scale: number;
}): QuantityResult<Quantity> {
  const { left, right, exponent, dimension } = outcome;
  const operands = right ? [left, right] : [left];
  const representation = resultRepresentation(operands);
  const vanishes = operands.every((operand) => operand.value !== 0);
  const value = checkedNumber(outcome.value, representation, vanishes);
  if (value.status !== 'success') return value;
  const scale = checkedScale(outcome.scale);
  if (scale.status !== 'success') return scale;
  const operation = unitOperationOf(outcome);
  if (operation.status !== 'success') return operation;
  const other = right?.kind ?? exponent;
  return validateQuantity({
    value: value.value,
    representation,
    unit: {
      ...nameDerivedUnit(operation.value),
      dimension,
      classification: 'derived',
      scale: scale.value,
      profile: left.unit.profile,
    },
    kind:
      left.kind !== undefined && other !== undefined
        ? derivedKind(outcome.operator, left.kind, other)
        : undefined,
    space: 'linear',
    assumptions: mergeAssumptions(operands),
  });
}

function unitOperationOf(outcome: {
  operator: BinaryOperator | ExponentOperator;
  left: Quantity;
  right?: Quantity;
  exponent?: number;
}): QuantityResult<UnitOperation> {
  const { operator, right, exponent } = outcome;
  const left = unitFactsOf(outcome.left.unit);
  if (operator === 'multiply' || operator === 'divide') {
    return right
      ? success({ operator, left, right: unitFactsOf(right.unit) })
      : invalid('METADATA_CONFLICT', 'Binary derived operation requires a right quantity.');
  }
  return exponent === undefined
    ? invalid('METADATA_CONFLICT', 'Power/root requires an exponent.')
    : success({ operator, left, exponent });
}

/** A plain number made from quantities, such as that of a comparison. */
export function scalar(
  value: number,
  quantities: readonly Quantity[],
  underflow = false,
): QuantityResult<Scalar> {
  const representation = resultRepresentation(quantities);
  const checked = checkedNumber(value, representation, underflow);
  if (checked.status !== 'success') return checked;
  const assumptions = Object.freeze(mergeAssumptions(quantities));
  return success(Object.freeze({ value: checked.value, assumptions, representation }));
}

/** Numbers of one representation stay in it; a mixture is binary64. */
function resultRepresentation(operands: readonly Quantity[]): NumericRepresentation | undefined {
  const first = operands[0]?.representation;
  return operands.every(({ representation }) => representation === first) ? first : 'binary64';
}

function mergeAssumptions(operands: readonly Quantity[]): string[] {
  return [...new Set(operands.flatMap(({ assumptions }) => assumptions))];
}
