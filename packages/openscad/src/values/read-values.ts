import { formatNumber, isList, kindOf, type Value } from './values.ts';

// How modules and functions of the language take their arguments: what doesn't fit is told, and counts as left out.

export interface GivenArguments {
  /** The arguments by the names of the parameters; what the call leaves out is missing. */
  readonly values: Readonly<Record<string, Value>>;
  warn(message: string): void;
}

export function numberAt(request: GivenArguments, name: string): number | undefined {
  const value = lengthAt(request, name);
  if (value === undefined || Number.isFinite(value)) return value;
  request.warn(`"${name}" must be a number, not ${formatNumber(value)}.`);
  return undefined;
}

/** A size of a shape, of which nothing is left where the size is infinite (`warnOfImpossible`). */
export function lengthAt({ values, warn }: GivenArguments, name: string): number | undefined {
  const value = values[name];
  if (value === undefined || typeof value === 'number') return value;
  warn(`"${name}" must be a number, not a value of the kind ${kindOf(value)}.`);
  return undefined;
}

/** Only `true` sets it: the second number of "square(20, 20)" doesn't. */
export function flagAt({ values }: GivenArguments, name: string): boolean {
  return values[name] === true;
}

export function textAt({ values, warn }: GivenArguments, name: string): string | undefined {
  const value = values[name];
  if (value === undefined || typeof value === 'string') return value;
  warn(`"${name}" must be a text, not a value of the kind ${kindOf(value)}.`);
  return undefined;
}

/** A list of finite numbers that has between `least` and `most` of them. */
export function vectorAt(
  { values, warn }: GivenArguments,
  name: string,
  [least, most]: readonly [number, number],
): readonly number[] | undefined {
  const value = values[name];
  if (value === undefined) return undefined;
  if (isVector(value) && value.length >= least && value.length <= most) return value;
  const count = least === most ? least : `${least} to ${most}`;
  warn(`"${name}" must be a list of ${count} numbers.`);
  return undefined;
}

export type Axes = readonly [x: number, y: number, z: number];

/**
 * A list of a number for each axis. The language takes what it can: the numbers before the first item that is none,
 * and `otherwise` for the rest. Two numbers are enough where there is a `third` to go with them.
 */
export function axesAt(
  { values, warn }: GivenArguments,
  name: string,
  otherwise: Axes,
  third?: number,
): Axes {
  const value = values[name];
  if (value === undefined) return otherwise;
  const items = isList(value) ? value : [];
  const end = items.findIndex((item) => typeof item !== 'number');
  const numbers = (end === -1 ? items : items.slice(0, end)) as readonly number[];
  const isFlat = items.length === 2 && third !== undefined;
  if (end !== -1 || !(isFlat || items.length === 3)) {
    warn(`"${name}" must be a list of ${third === undefined ? '' : '2 or '}3 numbers.`);
  }
  if (isFlat) return [...(end === -1 ? (numbers as Pair) : (otherwise.slice(0, 2) as Pair)), third];
  if (items.length !== 3) return otherwise;
  const [x, y, z] = otherwise;
  return [numbers[0] ?? x, numbers[1] ?? y, numbers[2] ?? z];
}

type Pair = [number, number];

/** Such sizes give a shape without any extent, which nobody wants. One of zero may be meant so. */
export function warnOfImpossible(
  { warn }: Pick<GivenArguments, 'warn'>,
  sizes: readonly number[],
): void {
  const impossible = sizes.find((size) => !(size >= 0 && size < Infinity));
  if (impossible !== undefined) {
    warn(`There is nothing to see of it, since one of its sizes is ${formatNumber(impossible)}.`);
  }
}

export function isVector(value: Value): value is readonly number[] {
  return isList(value) && value.every((item) => typeof item === 'number' && Number.isFinite(item));
}

/** What "A path" or "A face" names. Numbers of no point are left out, and models calculate some that have fractions. */
export function pointNumbers(
  { warn }: Pick<GivenArguments, 'warn'>,
  owner: string,
  numbers: readonly number[],
  count: number,
): readonly number[] {
  const whole = numbers.map(Math.trunc);
  const stray = whole.find((index) => !(index >= 0 && index < count));
  if (stray === undefined) return whole;
  warn(`${owner} names the point ${stray}, but there are ${count}.`);
  return whole.filter((index) => index >= 0 && index < count);
}
