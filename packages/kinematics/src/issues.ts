/*
 * Builds the issues that checks hand back and words the values they quote. Checks return a list,
 * empty when nothing is wrong, and make each entry through `issue`, which turns the path into a
 * pointer.
 */
import { formatPointer, type PlainRecord } from '@zorlen/core';
import type { MechanismIssue, MechanismIssueCode } from '@zorlen/types';

/** Where in the checked document something stands. */
export type IssuePath = readonly (string | number)[];

export function issue(
  code: MechanismIssueCode,
  path: IssuePath,
  message: string,
  recovery: string,
): MechanismIssue {
  return { code, path: formatPointer(path), message, recovery };
}

/** How messages render a value that should have been another. */
export function show(value: unknown): string {
  // Arrays must be told apart before objects, since `typeof` calls both 'object'. Null falls
  // through to `String` and reads "null".
  if (value === undefined) return 'nothing';
  if (Array.isArray(value)) return 'a list';
  if (typeof value === 'string') return `"${value}"`;
  if (typeof value === 'object' && value !== null) return 'an object';
  return typeof value === 'function' ? 'a function' : String(value);
}

/**
 * The path of each issue ends in the unknown key, so it points at the member and not at its
 * record.
 */
export function unknownKeys(
  record: PlainRecord,
  allowed: readonly string[],
  path: IssuePath,
): MechanismIssue[] {
  return Object.keys(record)
    .filter((key) => !allowed.includes(key))
    .map((key) =>
      issue(
        'INVALID_SHAPE',
        [...path, key],
        `Member "${key}" is not known here.`,
        `Remove it; the members are ${allowed.join(', ')}.`,
      ),
    );
}

/**
 * An id of blanks alone counts as empty.
 */
export function checkId(id: string, path: IssuePath): MechanismIssue[] {
  if (id.trim() !== '') return [];
  return [issue('INVALID_SHAPE', path, 'An id must not be empty.', 'Give it a name.')];
}
