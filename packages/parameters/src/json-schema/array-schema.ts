/*
 * Turns the list keywords of an authored node into either an `array` with one item schema or a
 * `tuple` with named members. Item schemas go through the `project` callback with a pointer to
 * their place, while the counts are copied as they stand. Lists whose items differ by position
 * pass only if their length is fixed, because a tuple has no optional or further items here.
 */
import { isEqual, type PlainRecord } from '@zorlen/core';
import type { ProjectSchema } from './authored-schema.ts';
import { pickPresent } from './pick-present.ts';
import { unsupported } from './projection-error.ts';

const countKeywords = ['minItems', 'maxItems', 'uniqueItems', 'minContains', 'maxContains'];
export const arrayKeywords = ['items', 'prefixItems', 'contains', ...countKeywords];

export function arraySchema(
  node: PlainRecord,
  pointer: string,
  project: ProjectSchema,
): PlainRecord {
  const { items, prefixItems, additionalItems, contains } = node;
  // Draft-07 lists the leading items in `items` and has the schema of the rest elsewhere.
  const [leading, rest] = Array.isArray(items) ? [items, additionalItems] : [prefixItems, items];
  const counts = pickPresent(node, countKeywords);
  if (contains !== undefined) counts.contains = project(contains, `${pointer}/contains`);
  if (!Array.isArray(leading) || leading.length === 0) {
    return { type: 'array', items: project(rest ?? true, `${pointer}/items`), ...counts };
  }

  const length = leading.length;
  // Without `maxItems` the comparison is with NaN and false, so only `rest === false` closes such
  // a list.
  const isClosed = rest === false || Number(node.maxItems) <= length;
  const first: unknown = leading[0];
  if ([...leading, ...(isClosed ? [] : [rest])].every((item) => isEqual(item, first))) {
    // Two equal leading items and no `maxItems` give a bound of 2, and a `maxItems` of 1 stays 1.
    // The bound is spread after the counts so that it replaces theirs.
    const bound = isClosed ? { maxItems: Math.min(length, Number(node.maxItems ?? length)) } : {};
    return { type: 'array', items: project(first, `${pointer}/items/0`), ...counts, ...bound };
  }
  const hasFurtherRules = Object.keys(counts).some(
    (key) => !['minItems', 'maxItems'].includes(key),
  );
  // For two differing items, `minItems: 2` passes and `minItems: 1` is refused.
  if (!isClosed || Number(node.minItems) !== length || hasFurtherRules) {
    return unsupported('a list whose items differ by position has a fixed length', pointer);
  }
  const names = leading.map((_, index) => `item${index}`);
  const schemas = leading.map((item, index) => project(item, `${pointer}/items/${index}`));
  return {
    type: 'tuple',
    properties: Object.fromEntries(names.map((name, index) => [name, schemas[index]])),
    tuple: names,
  };
}
