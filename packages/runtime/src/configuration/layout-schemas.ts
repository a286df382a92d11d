/*
 * Walks a JSON Schema from given starting schemas and gathers what they may allow: value types,
 * object properties or array items. Each lookup runs the same walk, which resolves references
 * against the root and follows the branches that the lookup picks. The result is a union over
 * those branches, so it says what is possible and not what a given value must meet.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { resolveLocalSchema } from '@zorlen/parameters';

const MAX_SCHEMAS = 2048;

/** The types that a value may have by these schemas, apart from null; none when they name no types. */
export function possibleValueTypes(
  schemas: readonly PlainRecord[],
  rootSchema: PlainRecord,
): Set<string> {
  const found = reachableSchemas(schemas, rootSchema, alternativesOf);
  // `type` may be one name or a list, and flattening takes both: `['string', 'null']` gives only
  // `string`.
  const types = found.flatMap(({ type }) => [type].flat());
  return new Set(types.filter((type) => typeof type === 'string' && type !== 'null') as string[]);
}

/** The schemas of every property that an object may have by these schemas, also under conditions. */
export function collectPossibleProperties(
  schemas: readonly PlainRecord[],
  rootSchema: PlainRecord,
): Map<string, PlainRecord[]> {
  const properties = new Map<string, PlainRecord[]>();
  for (const schema of reachableSchemas(schemas, rootSchema, alternativesAndConditionsOf)) {
    for (const [name, property] of Object.entries(recordOf(schema.properties))) {
      if (isPlainRecord(property))
        properties.set(name, [...(properties.get(name) ?? []), property]);
    }
  }
  return properties;
}

/** The schemas of an array's items. */
export function collectItemSchemas(
  schemas: readonly PlainRecord[],
  rootSchema: PlainRecord,
): PlainRecord[] {
  const found = reachableSchemas(schemas, rootSchema, alternativesOf);
  // A list of item schemas, one for each position, is merged with the rest; `true` or an absent
  // `items` adds nothing.
  return found.flatMap(({ items }) => [items].flat()).filter(isPlainRecord);
}

function reachableSchemas(
  starts: readonly PlainRecord[],
  rootSchema: PlainRecord,
  next: (schema: PlainRecord) => unknown[],
): PlainRecord[] {
  const reached = new Set<PlainRecord>();
  const open = [...starts];
  for (let schema = open.pop(); schema !== undefined; schema = open.pop()) {
    const resolved = resolveLocalSchema(rootSchema, schema);
    // Schemas are compared by identity after resolving, so one that leads back to itself isn't
    // followed again.
    if (reached.has(resolved)) continue;
    reached.add(resolved);
    if (reached.size > MAX_SCHEMAS) throw new Error('UI_SCHEMA_LIMIT');
    open.push(...next(resolved).filter(isPlainRecord));
  }
  return [...reached];
}

function alternativesOf({ allOf, anyOf, oneOf }: PlainRecord): unknown[] {
  return [allOf, anyOf, oneOf].filter(Array.isArray).flat();
}

function alternativesAndConditionsOf(schema: PlainRecord): unknown[] {
  const { if: condition, then: consequence, else: otherwise, dependencies } = schema;
  // A dependency may also be a list of property names; the walk's filter drops it, as it isn't a
  // record.
  const dependent = Object.values(recordOf(dependencies));
  return [...alternativesOf(schema), condition, consequence, otherwise, ...dependent];
}

function recordOf(value: unknown): PlainRecord {
  return isPlainRecord(value) ? value : {};
}
