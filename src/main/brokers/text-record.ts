import { isPlainRecord } from '@zorlen/core';

// A page's context names a folder and a few choices.
const MAX_ENTRIES = 16;
const MAX_CHARACTERS = 16 * 1024;

/** Keys that would change what a record is, not what it holds. */
const refusedKeys: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/** Reads a page's context, of text alone. `what` names it in the refusals. */
export function readTextRecord(what: string, value: unknown): Readonly<Record<string, string>> {
  if (value === undefined || value === null) return {};
  if (!isPlainRecord(value)) throw new Error(`${what} must be a string record`);
  const entries = Object.entries(value);
  if (entries.length > MAX_ENTRIES) throw new Error(`${what} exceeds ${MAX_ENTRIES} entries`);
  const record: Record<string, string> = {};
  let characters = 0;
  for (const [key, text] of entries) {
    if (refusedKeys.has(key)) throw new Error(`${what} key "${key}" is not allowed`);
    if (typeof text !== 'string') throw new Error(`${what} value for "${key}" is not a string`);
    characters += key.length + text.length;
    if (characters > MAX_CHARACTERS)
      throw new Error(`${what} exceeds ${MAX_CHARACTERS} characters`);
    record[key] = text;
  }
  return record;
}
