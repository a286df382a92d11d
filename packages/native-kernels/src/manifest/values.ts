/*
 * Small readers that take an unknown value with its path, and either return it with a type or
 * throw a ManifestProblem that names the path. None of them converts or fills in a value, so what
 * comes back is what the manifest held. Larger readers are put together from these, each passing
 * on a longer path made by memberOf or readList.
 */
import { isPlainRecord } from '@zorlen/core';

/** A member of a manifest that is wrong. The text follows the member's path in the message. */
export class ManifestProblem extends Error {
  readonly field: string;

  constructor(field: string, text: string) {
    // An empty field stands for the manifest itself, which has no path to put before the text.
    super(field === '' ? text : `${field} ${text}`);
    this.field = field;
  }
}

type Members<Name extends string> = { readonly [Key in Name]?: unknown };

/** An object without any other members. */
export function readMembers<Name extends string>(
  value: unknown,
  field: string,
  names: readonly Name[],
): Members<Name> {
  const record = readRecord(value, field);
  for (const name of Object.keys(record)) {
    // Only names are checked here. A listed member may be absent or hold anything, which is why
    // its type stays unknown and optional.
    if (!(names as readonly string[]).includes(name)) {
      throw new ManifestProblem(memberOf(field, name), 'is not a member that this host knows');
    }
  }
  return record as Members<Name>;
}

export function readRecord(value: unknown, field: string): Readonly<Record<string, unknown>> {
  if (!isPlainRecord(value)) throw new ManifestProblem(field, 'must be an object');
  return value;
}

export function memberOf(field: string, name: string): string {
  return field === '' ? name : `${field}.${name}`;
}

export function readChoice<Choice extends string>(
  value: unknown,
  field: string,
  choices: readonly Choice[],
): Choice {
  // Strict equality, so a number or a differently cased string doesn't match.
  const found = choices.find((choice) => choice === value);
  if (found) return found;
  const list = choices.map((choice) => JSON.stringify(choice)).join(', ');
  throw new ManifestProblem(field, `must be one of ${list}`);
}

/** Reads each element of a list that has some. */
export function readList<Element>(
  value: unknown,
  field: string,
  readElement: (element: unknown, field: string) => Element,
): Element[] {
  if (!Array.isArray(value) || value.length === 0) {
    throw new ManifestProblem(field, 'must be a list with at least one element');
  }
  // With the field "files", the second element is read as "files[1]", and its own members extend
  // that path.
  return value.map((element, index) => readElement(element, `${field}[${index}]`));
}

export function readPositiveInteger(value: unknown, field: string): number {
  // Refuses fractions, NaN, numeric strings and integers above 2^53 - 1, as well as zero.
  if (Number.isSafeInteger(value) && (value as number) > 0) return value as number;
  throw new ManifestProblem(field, 'must be a positive integer');
}

interface NamedPattern {
  readonly pattern: RegExp;
  readonly description: string;
}

export function readPattern(
  value: unknown,
  field: string,
  { pattern, description }: NamedPattern,
): string {
  // The pattern must not have the g or y flag, since test() would then start where the last match
  // ended.
  if (typeof value === 'string' && pattern.test(value)) return value;
  throw new ManifestProblem(field, `must be ${description}`);
}

/** A path that stays where it begins, on any system. */
export function relativePath(value: unknown, field: string): string {
  const isSafe = (segment: string) =>
    !['', '.', '..'].includes(segment) && !/[\\:\0]/.test(segment);
  // A leading, trailing or doubled slash makes an empty segment, so "/a", "a/" and "a//b" fail as
  // "a/../b" does.
  if (typeof value === 'string' && value.split('/').every(isSafe)) return value;
  const text = `${JSON.stringify(value)} escapes the closure root or is not a relative POSIX path`;
  throw new ManifestProblem(field, text);
}
