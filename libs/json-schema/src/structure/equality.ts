import { canonicalJson } from '@zorlen/core';

/** A key that two JSON values share exactly when they are equal: 1 and 1.0, 0 and -0, members in any order. */
export function equalityKey(value: unknown): unknown {
  if (typeof value === 'string') return `"${value}`; // no text may pass for the key of a list or object
  if (typeof value !== 'object' || value === null) return value;
  return canonicalJson(JSON.parse(JSON.stringify(value))); // the detour drops the sign of -0
}
