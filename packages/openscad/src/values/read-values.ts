import { formatNumber, isList, isTrue, kindOf, type Value } from './values.ts';

// How modules and functions of the language take their arguments: what doesn't fit is told, and counts as left out.

export interface GivenArguments {
  /** The arguments by the names of the parameters; what the call leaves out is missing. */
  readonly values: Readonly<Record<string, Value>>;
  warn(message: string): void;
}

export function numberAt({ values, warn }: GivenArguments, name: string): number | undefined {
  const value = values[name];
  if (value === undefined || typeof value === 'number') return value;
  warn(`"${name}" must be a number, not a value of the kind ${kindOf(value)}.`);
  return undefined;
}

export function flagAt({ values }: GivenArguments, name: string): boolean {
  return isTrue(values[name]);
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

/** One number for all directions, or one for each. */
export function sizesAt(
  request: GivenArguments,
  name: string,
  directions: number,
): readonly number[] | undefined {
  const value = request.values[name];
  if (typeof value === 'number') return Array.from({ length: directions }, () => value);
  return vectorAt(request, name, [directions, directions]);
}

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
