import { isPlainRecord } from '@zorlen/core';
import { _warn } from './warnings.ts';

type Options = Readonly<Record<string, unknown>>;
type OptionNames<Form> = Extract<keyof Form, string>;

/** How many positional parameters each public function has, and the names of its options. */
export const OPTIONS = new Map<string, readonly [positional: number, options: readonly string[]]>();

/**
 * Enters a public function or method, under the name that messages show, for `_opts`. One that takes
 * as many arguments as one likes has `Infinity` positional ones.
 */
export function declareOptions<Form extends object>(
  name: string,
  positional: number,
  options: readonly OptionNames<Form>[],
): void {
  if (OPTIONS.has(name)) throw new Error(`the options of ${name} are declared twice`);
  OPTIONS.set(name, [positional, options]);
}

/**
 * Refuses options that `name` doesn't have, and arguments beyond them, with the nearest option for a
 * misspelt one. `count` is the number of arguments of the public call, its options included.
 */
export function _opts(name: string, options: unknown, count?: number): void {
  const [positional, known]: readonly [number | undefined, readonly string[]] = OPTIONS.get(
    name,
  ) ?? [undefined, []];
  const isGiven = options !== undefined && options !== null;
  const refuseCount = (given: number) => {
    const plural = positional === 1 ? 'argument' : 'arguments';
    const verb = given === 1 ? 'was' : 'were';
    throw new TypeError(
      `${name}() takes ${positional} positional ${plural} but ${given} ${verb} given`,
    );
  };
  if (isGiven && !isPlainRecord(options)) {
    if (positional !== undefined) refuseCount(Math.max(count ?? 0, positional + 1));
    throw new TypeError(`${name}(): the options must be an object, not ${typeof options}`);
  }
  if (positional !== undefined && count !== undefined && count > positional + 1) {
    refuseCount(isGiven ? count - 1 : count);
  }
  if (!isGiven) return;
  const stranger = Object.keys(options).find((key) => !key.startsWith('_') && !known.includes(key));
  if (stranger !== undefined) {
    const hint = hintFor(stranger, known);
    throw new TypeError(`${name}() got an unexpected option '${stranger}'${hint}`);
  }
}

function hintFor(key: string, known: readonly string[]): string {
  const camelCase = key.replaceAll(/_+([a-z0-9])/g, (_, next: string) => next.toUpperCase());
  if (known.includes(camelCase)) {
    return `; did you mean '${camelCase}'? (the options are camelCase)`;
  }
  const [nearest] = known
    .map((name) => ({ name, distance: _distance(name.toLowerCase(), key.toLowerCase()) }))
    .filter(({ name, distance }) => distance <= Math.floor((name.length + 3) / 4))
    .toSorted((one, other) => one.distance - other.distance);
  if (nearest) return `; did you mean '${nearest.name}'?`;
  return known.length > 0 ? ` (its options: ${known.join(', ')})` : ' (it takes no options)';
}

/** How many single characters must be added, dropped or replaced to turn one word into the other. */
export function _distance(one: string, other: string): number {
  let row = Array.from({ length: one.length + 1 }, (_, index) => index);
  for (const [line, character] of other.split('').entries()) {
    const next = [line + 1];
    for (let column = 0; column < one.length; column += 1) {
      const replaced = row[column]! + (one[column] === character ? 0 : 1);
      next.push(Math.min(replaced, row[column + 1]! + 1, next[column]! + 1));
    }
    row = next;
  }
  return row[one.length]!;
}

type NewName = string | readonly [name: string, convert: (old: never) => unknown];

/** Takes options under their former names too, with a warning. Call it before `_opts`. */
export function _renamed<Form extends object>(
  name: string,
  options: Form | null | undefined,
  version: string,
  names: Readonly<Record<string, NewName>>,
): Form | null | undefined {
  if (!isPlainRecord(options)) return options;
  let current: Record<string, unknown> | undefined;
  for (const [old, entry] of Object.entries(names)) {
    if (!Object.hasOwn(options, old)) continue;
    const [renamed, convert] = typeof entry === 'string' ? [entry] : entry;
    current ??= { ...(options as Options) };
    const value = current[old];
    delete current[old];
    if (Object.hasOwn(current, renamed)) {
      throw new TypeError(
        `${name}: ${old} is ${renamed} since kestrelio ${version}; pass ${renamed} alone`,
      );
    }
    _warn(`${name}: ${old} is ${renamed} since kestrelio ${version}; ${old} will be removed`);
    if (value !== undefined && value !== null) {
      current[renamed] = convert ? convert(value as never) : value;
    }
  }
  return (current as Form | undefined) ?? options;
}

/** Takes a bare value for the option that was once a positional parameter, with a warning. */
export function _keywordOnly<Form extends object>(
  name: string,
  value: Form | null | undefined | boolean | number | string | readonly unknown[],
  version: string,
  option: OptionNames<Form>,
): Form | null | undefined {
  if (value === undefined || value === null) return value;
  if (typeof value === 'object' && !Array.isArray(value)) return value as Form;
  const method = name.slice(name.indexOf('.') + 1);
  const example = `${method}({ ${option}: ${JSON.stringify(value)} })`;
  _warn(
    `${name}: pass ${option} as an option, ${example}, since kestrelio ${version}; a positional ${option} will be refused`,
  );
  return { [option]: value } as Form;
}

/** Takes the options off the end of as many arguments as one likes. */
export function _withOptions<Item, Form extends object>(
  values: readonly (Item | Form)[],
): readonly [items: Item[], options: Form] {
  const last = values.at(-1);
  if (last === undefined && values.length > 1) return [values.slice(0, -1) as Item[], {} as Form];
  return isPlainRecord(last)
    ? [values.slice(0, -1) as Item[], last as Form]
    : [[...values] as Item[], {} as Form];
}
