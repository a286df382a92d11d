/*
 * Carries out one sum, difference, product, quotient, comparison, power or root on quantities.
 * Each operand is validated first, so the arithmetic below sees only numbers, not decimal text.
 * Sums and comparisons then let align fit the right operand to the left, while products,
 * quotients, powers and roots get a new unit from combineUnits. A refusal at any step is returned
 * as it is, and the last step hands the number to scalar, withValue or derived, which check it.
 */
import type { Quantity, QuantityResult } from '@zorlen/types';
import { align } from './alignment.ts';
import {
  combineUnits,
  operatorRules,
  unitFactsOf,
  type BinaryOperator,
  type ExponentOperator,
} from './derived-units.ts';
import { derived, scalar, withValue, type Scalar } from './outcomes.ts';
import { validateExecutableQuantity, type ExecutableQuantity } from './quantity.ts';
import { invalid } from './results.ts';

export interface Comparison {
  readonly operator: 'compare';
  readonly left: Quantity;
  readonly right: Quantity;
}

export type Calculation =
  | {
      readonly operator: 'add' | 'subtract' | BinaryOperator;
      readonly left: Quantity;
      readonly right: Quantity;
    }
  | { readonly operator: ExponentOperator; readonly left: Quantity; readonly exponent: number };

/**
 * Computes with quantities and refuses what has no meaning, such as the sum of a width and a time.
 * "compare" gives a number below, at or above 0, as a sort function does.
 */
export function checkOperation(request: Comparison): QuantityResult<Scalar>;
export function checkOperation(request: Calculation): QuantityResult<Quantity>;
export function checkOperation(
  request: Comparison | Calculation,
): QuantityResult<Scalar | Quantity> {
  // The left operand goes first, so if both are bad, the refusal tells of the left one.
  const left = validateExecutableQuantity(request.left);
  if (left.status !== 'success') return left;
  // The member decides here, not the operator. Past this branch the request is known to have a
  // right operand.
  if ('exponent' in request) {
    return raise(request.operator, left.value, request.exponent);
  }
  const right = validateExecutableQuantity(request.right);
  if (right.status !== 'success') return right;
  switch (request.operator) {
    case 'compare':
      return compare(left.value, right.value);
    case 'add':
    case 'subtract':
      return addUp(request.operator, left.value, right.value);
    case 'multiply':
    case 'divide':
      return multiply(request.operator, left.value, right.value);
    // An operator outside the cases above, as untyped input may bring, ends in a refusal and not
    // in undefined.
    default:
      return invalid('METADATA_CONFLICT', 'Operator is unsupported.');
  }
}

function compare(left: ExecutableQuantity, right: ExecutableQuantity): QuantityResult<Scalar> {
  const aligned = align(left, right);
  if (aligned.status !== 'success') return aligned;
  // The sign cuts the difference down to -1, 0 or 1, so its size tells nothing. Equal operands
  // give a proper 0.
  return scalar(Math.sign(left.value - aligned.value.right.value), [left, right]);
}

/** A point and a difference give a point; what lies between two points is a difference. */
function addUp(
  operator: 'add' | 'subtract',
  left: ExecutableQuantity,
  right: ExecutableQuantity,
): QuantityResult<Quantity> {
  // Point 80 minus point 20 is a difference of 60, not a point at 60.
  const isDistance = operator === 'subtract' && left.space === 'point' && right.space === 'point';
  // A point on the left asks for a difference on the right. A difference on the left asks for its
  // own space, so in a sum of both the point must come first.
  const spaces = left.space === 'point' && !isDistance ? 'point-difference' : 'same';
  const aligned = align(left, right, spaces);
  if (aligned.status !== 'success') return aligned;
  // A distance between two points has no origin, so it drops the reference. Other results keep the
  // left operand's members.
  const { reference: _origin, ...placeless } = left;
  const addend = aligned.value.right.value;
  return withValue({
    quantity: isDistance ? { ...placeless, space: 'difference' } : left,
    value: operator === 'add' ? left.value + addend : left.value - addend,
    operands: [left, right],
    kind: aligned.value.kind,
  });
}

function multiply(
  operator: BinaryOperator,
  left: ExecutableQuantity,
  right: ExecutableQuantity,
): QuantityResult<Quantity> {
  // This must come before the units are combined, because combineUnits gets facts of the unit and
  // never learns the space.
  if (isPosition(left) || isPosition(right)) return positionRefusal;
  const unit = combineUnits({
    operator,
    left: unitFactsOf(left.unit),
    right: unitFactsOf(right.unit),
  });
  if (unit.status !== 'success') return unit;
  const value = operatorRules[operator].number(left.value, right.value);
  return derived({ operator, left, right, value, ...unit.value });
}

function raise(
  operator: ExponentOperator,
  left: ExecutableQuantity,
  exponent: number,
): QuantityResult<Quantity> {
  if (isPosition(left)) return positionRefusal;
  const unit = combineUnits({ operator, left: unitFactsOf(left.unit), exponent });
  if (unit.status !== 'success') return unit;
  const value = operatorRules[operator].number(left.value, exponent);
  return derived({ operator, left, exponent, value, ...unit.value });
}

/** An amount in a unit with an offset counts as one: 20 "Cel" twice is no 40 "Cel". */
function isPosition({ space, unit }: Quantity): boolean {
  // So 20 "Cel" as a "difference" may be multiplied, but as "linear" or "point" it may not.
  return space === 'point' || (space === 'linear' && unit.classification === 'affine-point');
}

const positionRefusal = invalid(
  'SPACE_MISMATCH',
  'Positions on a scale have no products, quotients, powers or roots.',
);
