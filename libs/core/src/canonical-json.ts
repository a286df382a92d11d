/** Deeper values are cyclic or hostile; the walk is recursive and must end before the stack does. */
const MAX_DEPTH = 2_000;

/**
 * The one JSON text of a value: members in code-unit order of their keys, no white space.
 *
 * It writes what `JSON.stringify` writes (absent members are left out, absent items and numbers that
 * aren't finite become null), with one difference: -0 stays "-0". Models can tell it from 0, so digests
 * of their inputs must too.
 */
export function canonicalJson(value: unknown): string {
  return textOf(value, 0);
}

function textOf(value: unknown, depth: number): string {
  if (depth > MAX_DEPTH) throw new TypeError('The value is nested too deeply or contains itself.');
  switch (typeof value) {
    case 'string':
      return JSON.stringify(value);
    case 'number':
      return Object.is(value, -0) ? '-0' : JSON.stringify(value);
    case 'boolean':
      return String(value);
    case 'undefined':
      return 'null';
    case 'object':
      if (value === null) return 'null';
      return Array.isArray(value) ? listText(value, depth) : recordText(value, depth);
    default:
      throw new TypeError(`A ${typeof value} has no JSON text.`);
  }
}

function listText(list: readonly unknown[], depth: number): string {
  // Not `map`, which skips the holes of a sparse list.
  return `[${Array.from(list, (item) => textOf(item, depth + 1)).join(',')}]`;
}

function recordText(record: object, depth: number): string {
  const members: string[] = [];
  // The text is written in order at once: a copy with sorted keys would put "9" before "10".
  for (const key of Object.keys(record).toSorted()) {
    const value = (record as Record<string, unknown>)[key];
    if (value !== undefined) members.push(`${JSON.stringify(key)}:${textOf(value, depth + 1)}`);
  }
  return `{${members.join(',')}}`;
}
