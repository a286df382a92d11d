/*
 * Computes the code, dimension, scale and expression tree of units built by multiplying, dividing,
 * raising or taking roots. `evaluateExpression` and `readOperation` call each other down an
 * untrusted tree, sharing one node budget, until they reach strings that are admitted as plain
 * units. On the way back up, each operation is first combined, which may refuse it, and only then
 * named. The first refusal ends the whole evaluation.
 */
import { isPlainRecord } from '@zorlen/core';
import type { AdmittedUnit, DerivedUnit, QuantityResult } from '@zorlen/types';
import { siDimension } from './dimensions.ts';
import { checkedScale, withoutRoundingNoise } from './numbers.ts';
import { invalid, success } from './results.ts';
import { admitUnit } from './units.ts';

/** A larger expression comes from a loop, and the unit's code grows with it. */
const MAX_EXPRESSION_NODES = 128;

export type BinaryOperator = 'multiply' | 'divide';
export type ExponentOperator = 'power' | 'root';

/** What each operator does to numbers, and what to the exponents of a dimension. */
export const operatorRules: Record<
  BinaryOperator | ExponentOperator,
  Record<'number' | 'exponent', (left: number, right: number) => number>
> = {
  multiply: { number: (a, b) => a * b, exponent: (a, b) => a + b },
  divide: { number: (a, b) => a / b, exponent: (a, b) => a - b },
  power: { number: (a, n) => a ** n, exponent: (a, n) => a * n },
  root: { number: (a, n) => withoutRoundingNoise(a ** (1 / n)), exponent: (a, n) => a / n },
};

/** What a unit brings into an operation, and what the operation makes of it. */
export type UnitFacts = Pick<DerivedUnit, 'code' | 'dimension' | 'expression' | 'scale'>;

/**
 * The presence of `right` tells the two forms apart, both for the compiler and in the `in` checks
 * below.
 */
export type UnitOperation =
  | { operator: BinaryOperator; left: UnitFacts; right: UnitFacts }
  | { operator: ExponentOperator; left: UnitFacts; exponent: number };

/**
 * A plain unit becomes a leaf: its own code serves as its expression, which `evaluateExpression`
 * can admit again later.
 */
export function unitFactsOf(unit: AdmittedUnit | DerivedUnit): UnitFacts {
  return unit.classification === 'derived' ? unit : { ...unit, expression: unit.code };
}

/** Works a unit out from its expression alone, which may come from anywhere. */
export function evaluateExpression(
  expression: unknown,
  budget = { nodes: MAX_EXPRESSION_NODES },
): QuantityResult<UnitFacts> {
  // The budget is one mutable object passed through the whole recursion, so it limits the total
  // number of nodes and thereby the depth too. Operators count as well as units: 64 units joined
  // by 63 operators take 127 nodes and fit within 128.
  budget.nodes -= 1;
  if (budget.nodes < 0) {
    return invalid('RESOURCE_LIMIT', 'Derived unit expression exceeds the supported size.');
  }
  if (typeof expression === 'string') {
    const unit = admitUnit(expression);
    return unit.status === 'success' ? success(unitFactsOf(unit.value)) : unit;
  }
  const operation = readOperation(expression, budget);
  if (operation.status !== 'success') return operation;
  const combined = combineUnits(operation.value);
  if (combined.status !== 'success') return combined;
  return success({ ...nameDerivedUnit(operation.value), ...combined.value });
}

function readOperation(
  expression: unknown,
  budget: { nodes: number },
): QuantityResult<UnitOperation> {
  // Anything but a plain record leaves all five fields undefined and so ends in the malformed
  // refusal below.
  const { operator, left, right, operand, exponent } = isPlainRecord(expression) ? expression : {};
  if (operator === 'multiply' || operator === 'divide') {
    const leftUnit = evaluateExpression(left, budget);
    if (leftUnit.status !== 'success') return leftUnit;
    const rightUnit = evaluateExpression(right, budget);
    if (rightUnit.status !== 'success') return rightUnit;
    return success({ operator, left: leftUnit.value, right: rightUnit.value });
  }
  if ((operator === 'power' || operator === 'root') && typeof exponent === 'number') {
    const unit = evaluateExpression(operand, budget);
    return unit.status === 'success' ? success({ operator, left: unit.value, exponent }) : unit;
  }
  return invalid('METADATA_CONFLICT', 'Derived unit expression is malformed.');
}

/** The dimension and scale of the unit that an operation gives. */
export function combineUnits(
  operation: UnitOperation,
): QuantityResult<Pick<UnitFacts, 'dimension' | 'scale'>> {
  const { left } = operation;
  const { number, exponent } = operatorRules[operation.operator];
  const dimension = siDimension((name) =>
    exponent(
      left.dimension[name],
      'right' in operation ? operation.right.dimension[name] : operation.exponent,
    ),
  );
  // The root of an area gives length 2 / 2 = 1, but the root of a length gives 1 / 2 and is
  // refused. This also stops a NaN exponent and a zeroth root, since 0 * NaN and 0 / 0 are NaN
  // even for the dimensions that the unit lacks.
  if (!Object.values(dimension).every(Number.isSafeInteger)) {
    return invalid('DIMENSION_MISMATCH', 'The operation gives no whole dimension.');
  }
  const scale = checkedScale(
    number(left.scale, 'right' in operation ? operation.right.scale : operation.exponent),
  );
  return scale.status === 'success' ? success({ dimension, scale: scale.value }) : scale;
}

/**
 * Parentheses around both operands keep nested codes unambiguous: cm times mm is "(cm)*(mm)", and
 * the square root of mm2 is "root(mm2,2)". The expression holds the same structure as data, from
 * which the unit can be evaluated again.
 */
export function nameDerivedUnit(operation: UnitOperation): Pick<UnitFacts, 'code' | 'expression'> {
  const { operator, left } = operation;
  if ('right' in operation) {
    const { right } = operation;
    return {
      code: `(${left.code})${operator === 'multiply' ? '*' : '/'}(${right.code})`,
      expression: { operator: operation.operator, left: left.expression, right: right.expression },
    };
  }
  const { exponent } = operation;
  return {
    code: `${operator}(${left.code},${exponent})`,
    expression: { operator: operation.operator, operand: left.expression, exponent },
  };
}
