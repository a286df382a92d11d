/*
 * Turns an operator of the language into a function that works on its values. `operationOf` picks
 * from two tables, one for pairs of numbers and one for the rest, and `signOperationOf` does the
 * same for a single operand. `undefined` stands for "no meaning" throughout: the helpers return
 * it, and the functions handed out report it when the whole result is `undefined`, except for
 * pairs of numbers. Lists are worked through recursively, so an item that doesn't fit becomes
 * `undef` inside of the result, without a report.
 */
import type { BinaryOperator, UnaryOperator } from '../language/syntax.ts';
import { areEqual, isList, isTrue, kindOf, NumberRange, type Value } from './values.ts';

/** Tells of operands that an operator has no meaning for. The operation then gives `undef`. */
export type ReportOperation = (message: string) => void;

type Operation = (left: Value, right: Value) => Value;

/** Numbers are what most operations work on, so they are tried first and cost one comparison. */
export function operationOf(
  operator: Exclude<BinaryOperator, '&&' | '||'>,
  report: ReportOperation,
): Operation {
  // Both lookups happen once for an operator, not at each calculation. Operators such as `%` and
  // `<<` have no entry for other values, so these always end in the report.
  const ofNumbers = numberOperations[operator];
  const ofOthers = otherOperations[operator];
  return (left, right) => {
    if (typeof left === 'number' && typeof right === 'number') return ofNumbers(left, right);
    const result = ofOthers?.(left, right);
    // Only a result that is `undefined` as a whole is told: `[1, 2] + [3, "a"]` quietly gives `[4,
    // undef]`.
    if (result === undefined) {
      report(`${kindOf(left)} ${operator} ${kindOf(right)} has no meaning.`);
    }
    return result;
  };
}

export function signOperationOf(
  operator: UnaryOperator,
  report: ReportOperation,
): (operand: Value) => Value {
  // These two take every value and never report: `!undef` is true, and `+"a"` is "a".
  if (operator === '!') return (operand) => !isTrue(operand);
  if (operator === '+') return (operand) => operand;
  const sign = operator === '-' ? negate : invert;
  return (operand) => {
    const result = sign(operand);
    if (result === undefined) report(`${operator}${kindOf(operand)} has no meaning.`);
    return result;
  };
}

type NumberOperation = (left: number, right: number) => Value;

/**
 * JavaScript's arithmetic holds here: `1 / 0` is infinite, and `-7 % 3` is -1, with the sign of
 * the left number.
 */
const numberOperations: Record<Exclude<BinaryOperator, '&&' | '||'>, NumberOperation> = {
  '+': (left, right) => left + right,
  '-': (left, right) => left - right,
  '*': (left, right) => left * right,
  '/': (left, right) => left / right,
  '%': (left, right) => left % right,
  '^': (left, right) => left ** right,
  '==': (left, right) => left === right,
  '!=': (left, right) => left !== right,
  '<': (left, right) => left < right,
  '<=': (left, right) => left <= right,
  '>': (left, right) => left > right,
  '>=': (left, right) => left >= right,
  '&': (left, right) => onWholeNumbers(left, right, (a, b) => a & b),
  '|': (left, right) => onWholeNumbers(left, right, (a, b) => a | b),
  '<<': (left, right) =>
    isShift(right) ? onWholeNumbers(left, right, (a, b) => a << b) : undefined,
  '>>': (left, right) =>
    isShift(right) ? onWholeNumbers(left, right, (a, b) => a >> b) : undefined,
};

/**
 * A negative count would make a bigint shift the other way, and a huge one would build an enormous
 * number before it is cut to 64 bits.
 */
function isShift(places: number): boolean {
  return places >= 0 && places < 64;
}

/** Calculates with 64 bits, where JavaScript's own operators have 32. */
function onWholeNumbers(
  left: number,
  right: number,
  operation: (left: bigint, right: bigint) => bigint,
): Value {
  // `BigInt` throws on infinity, NaN and fractions, hence this check and the truncation below.
  if (!Number.isFinite(left) || !Number.isFinite(right)) return undefined;
  const result = operation(BigInt(Math.trunc(left)), BigInt(Math.trunc(right)));
  // Wraps into the signed range, so `1 << 63` comes out negative. Beyond 2 ** 53 the way back to a
  // number may round.
  return Number(BigInt.asIntN(64, result));
}

const otherOperations: Partial<Record<BinaryOperator, Operation>> = {
  '==': areEqual,
  '!=': (left, right) => !areEqual(left, right),
  '<': (left, right) => inOrder(left, right, (order) => order < 0),
  '<=': (left, right) => inOrder(left, right, (order) => order <= 0),
  '>': (left, right) => inOrder(left, right, (order) => order > 0),
  '>=': (left, right) => inOrder(left, right, (order) => order >= 0),
  '+': (left, right) => itemByItem(left, right, add),
  '-': (left, right) => itemByItem(left, right, subtract),
  '*': multiply,
  '/': divide,
};

function add(left: Value, right: Value): Value {
  return typeof left === 'number' && typeof right === 'number'
    ? left + right
    : itemByItem(left, right, add);
}

function subtract(left: Value, right: Value): Value {
  return typeof left === 'number' && typeof right === 'number'
    ? left - right
    : itemByItem(left, right, subtract);
}

/** Lists of different lengths give as many items as the shorter one has. */
function itemByItem(left: Value, right: Value, operation: Operation): Value {
  if (!isList(left) || !isList(right)) return undefined;
  const shorter = left.length <= right.length ? left : right;
  // The shorter list only sets the count. Operands come from `left` and `right`, as their order
  // matters to a subtraction: `[5, 6, 7] - [1, 2]` gives `[4, 4]`.
  return shorter.map((_, index) => operation(left[index], right[index]));
}

/** A number times a list, the dot product of vectors, or a product with a matrix. */
function multiply(left: Value, right: Value): Value {
  if (typeof left === 'number') {
    if (typeof right === 'number') return left * right;
    return isList(right) ? right.map((item) => multiply(left, item)) : undefined;
  }
  if (!isList(left)) return undefined;
  if (typeof right === 'number') return left.map((item) => multiply(item, right));
  // The first items decide below what kind of product it is, so both lists need one.
  if (!isList(right) || left.length === 0 || right.length === 0) return undefined;

  // Each row is multiplied by `right` on its own, which covers vectors and matrices alike: `[[1,
  // 2], [3, 4]] * [5, 6]` gives `[17, 39]`. One row of a wrong length makes the whole product
  // `undef`.
  if (isList(left[0])) {
    const isFitting = left.every((row) => isList(row) && row.length === right.length);
    return isFitting ? left.map((row) => multiply(row, right)) : undefined;
  }
  if (left.length !== right.length) return undefined;
  if (!isList(right[0])) return dotProduct(left, right);
  const width = right[0].length;
  if (!right.every((row) => isList(row) && row.length === width)) return undefined;
  // A vector times a matrix needs the columns: for `[1, 2] * [[3, 4], [5, 6]]` they are `[3, 5]`
  // and `[4, 6]`, which give `[13, 16]`. Rows of unequal width would leave gaps in them.
  const columns = right[0].map((_, column) => right.map((row) => (row as Value[])[column]));
  return columns.map((column) => dotProduct(left, column));
}

/**
 * Callers pass lists of equal length. A single item that is no number leaves the whole sum without
 * meaning.
 */
function dotProduct(left: readonly Value[], right: readonly Value[]): Value {
  let sum = 0;
  for (const [index, factor] of left.entries()) {
    const other = right[index];
    if (typeof factor !== 'number' || typeof other !== 'number') return undefined;
    sum += factor * other;
  }
  return sum;
}

function divide(left: Value, right: Value): Value {
  if (typeof left === 'number' && typeof right === 'number') return left / right;
  if (isList(left) && typeof right === 'number') return left.map((item) => divide(item, right));
  // A number is divided by each item: `12 / [3, 4]` gives `[4, 3]`. A list divided by a list has
  // no meaning.
  if (typeof left === 'number' && isList(right)) return right.map((item) => divide(left, item));
  return undefined;
}

function negate(operand: Value): Value {
  if (typeof operand === 'number') return -operand;
  return isList(operand) ? operand.map(negate) : undefined;
}

function invert(operand: Value): Value {
  // Arithmetic replaces JavaScript's `~`, which would cut the number to 32 bits: 5 gives -6, and
  // 2.7 gives -3.
  return typeof operand === 'number' && Number.isFinite(operand)
    ? -Math.trunc(operand) - 1
    : undefined;
}

/** Lists are ordered by their first difference. */
function inOrder(left: Value, right: Value, holds: (order: number) => boolean): Value {
  const order = compare(left, right);
  return order === undefined ? undefined : holds(order);
}

/**
 * Negative if `left` comes first, 0 for a tie, and `undefined` where the two have no order.
 */
export function compare(left: Value, right: Value): number | undefined {
  if (isList(left) && isList(right)) {
    for (const [index, item] of left.entries()) {
      if (index >= right.length) break;
      const order = compare(item, right[index]);
      // `undefined` ends the search too: `[1, "a"]` and `[1, 2]` have no order, but `[1, "a"]` and
      // `[2, 2]` are settled by their first items.
      if (order !== 0) return order;
    }
    // With no difference so far, the shorter list comes first: `[1, 2]` before `[1, 2, 0]`.
    return left.length - right.length;
  }
  if (left instanceof NumberRange && right instanceof NumberRange) {
    // A difference of 0 passes the decision on to the next number.
    return left.begin - right.begin || left.step - right.step || left.end - right.end;
  }
  const isOrdered =
    typeof left === typeof right && ['number', 'string', 'boolean'].includes(typeof left);
  if (!isOrdered) return undefined;
  return left! < right! ? -1 : left === right ? 0 : 1;
}
