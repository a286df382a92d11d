import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { FindType } from './definitions.ts';

/** More references than these are refused: hostile documents share long lists of them. */
const MAX_BASES = 100;

/** The references in `$extends`, which has one or a list of them. */
export function baseReferences(schema: PlainRecord): readonly unknown[] {
  const bases = getOwn(schema, '$extends');
  if (bases === undefined) return [];
  return Array.isArray(bases) ? (bases as unknown[]) : [bases];
}

/**
 * All types that a schema extends, directly or by way of others, in the order in which their properties
 * win. The schema itself is among them when it extends itself. Nothing when they are too many.
 */
export function ancestorsOf(
  findType: FindType,
  schema: PlainRecord,
): ReadonlySet<PlainRecord> | undefined {
  const ancestors = new Set<PlainRecord>();
  const open = baseReferences(schema)
    .slice(0, MAX_BASES + 1)
    .toReversed();
  for (let followed = 0; open.length > 0; followed += 1) {
    if (followed === MAX_BASES) return undefined;
    const base = findType(open.pop());
    if (base === undefined || ancestors.has(base)) continue;
    ancestors.add(base);
    for (const reference of baseReferences(base).slice(0, MAX_BASES).toReversed())
      open.push(reference);
  }
  return ancestors;
}

/** The properties that several types declare together. The first type that has a name wins it. */
export function propertiesOf(types: Iterable<PlainRecord>): ReadonlyMap<string, unknown> {
  const merged = new Map<string, unknown>();
  for (const type of types) {
    const properties = getOwn(type, 'properties');
    if (!isPlainRecord(properties)) continue;
    for (const [name, property] of Object.entries(properties)) {
      if (!merged.has(name)) merged.set(name, property);
    }
  }
  return merged;
}
