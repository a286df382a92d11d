/** What an expression gives. Lists are never changed once they exist. */
export type Value =
  | undefined
  | boolean
  | number
  | string
  | readonly Value[]
  | NumberRange
  | FunctionValue
  | ObjectValue;

/** `[begin : step : end]`, whose numbers are counted only when somebody wants them. */
export class NumberRange {
  readonly begin: number;
  readonly step: number;
  readonly end: number;

  constructor(begin: number, step: number, end: number) {
    this.begin = begin;
    this.step = step;
    this.end = end;
  }

  get length(): number {
    const { begin, step, end } = this;
    if (Number.isNaN(begin) || Number.isNaN(end) || Number.isNaN(step)) return 0;
    if (step === 0) return begin === end ? 1 : Infinity;
    // Steps such as 0.1 don't add up exactly: the last number counts when it is missed by a rounding error.
    const steps = Math.floor((end - begin) / step + ROUNDING);
    return steps < 0 ? 0 : steps + 1;
  }

  at(index: number): number {
    return index === 0 ? this.begin : this.begin + index * this.step; // the step may be infinite
  }
}

const ROUNDING = 1e-9;

/** A function as a value. Showing and calling it is up to the evaluation (`Closure`). */
export abstract class FunctionValue {
  abstract readonly text: string;
}

/** Values with names, as some functions of the language give them. */
export class ObjectValue {
  readonly members: ReadonlyMap<string, Value>;

  constructor(members: Readonly<Record<string, Value>>) {
    this.members = new Map(Object.entries(members));
  }
}

export function isList(value: Value): value is readonly Value[] {
  return Array.isArray(value);
}

export function isTrue(value: Value): boolean {
  if (isList(value)) return value.length > 0;
  return value instanceof ObjectValue ? value.members.size > 0 : Boolean(value);
}

/** What messages call a value's kind. */
export function kindOf(value: Value): string {
  if (value === undefined) return 'undef';
  if (isList(value)) return 'list';
  if (value instanceof NumberRange) return 'range';
  return value instanceof FunctionValue ? 'function' : typeof value;
}

export function areEqual(left: Value, right: Value): boolean {
  if (isList(left) && isList(right)) {
    return (
      left.length === right.length && left.every((item, index) => areEqual(item, right[index]))
    );
  }
  if (left instanceof NumberRange && right instanceof NumberRange) {
    if (left === right) return true; // also where one of its numbers is none
    return left.begin === right.begin && left.step === right.step && left.end === right.end;
  }
  if (left instanceof ObjectValue && right instanceof ObjectValue) {
    return areEqual([...left.members].flat(), [...right.members].flat());
  }
  return left === right;
}

/** The value as `echo` shows it; texts have their quotes only inside of lists and where `echo` adds them. */
export function formatValue(value: Value): string {
  return typeof value === 'string' ? value : quoteValue(value);
}

export function quoteValue(value: Value): string {
  if (value === undefined) return 'undef';
  if (typeof value === 'number') return formatNumber(value);
  if (typeof value === 'string') return `"${value}"`;
  if (isList(value)) return `[${value.map(quoteValue).join(', ')}]`;
  if (value instanceof NumberRange) {
    return `[${[value.begin, value.step, value.end].map(formatNumber).join(' : ')}]`;
  }
  if (value instanceof ObjectValue) {
    const members = [...value.members].map(([name, member]) => `${name} = ${quoteValue(member)}; `);
    return `{ ${members.join('')}}`;
  }
  return value instanceof FunctionValue ? value.text : String(value);
}

const DIGITS = 6; // models that print numbers into texts count on it

export function formatNumber(value: number): string {
  if (Number.isNaN(value)) return 'nan';
  if (!Number.isFinite(value)) return value > 0 ? 'inf' : '-inf';
  if (value === 0) return '0';
  const text = Math.abs(value) < 1e-5 ? value.toExponential(DIGITS - 1) : value.toPrecision(DIGITS);
  return text.replace(/\.0+(?=e|$)|(?<=\.\d*[1-9])0+(?=e|$)/, '');
}

/** The characters of a text as people count them. */
export function charactersOf(text: string): readonly string[] {
  return /[\ud800-\udfff]/.test(text) ? [...text] : text.split('');
}
