import { getOwn, setOwn, type JsonObject, type JsonValue } from '@zorlen/core';
import { isDeeperThan, MAX_DEPTH } from './depth.ts';

/**
 * A draft-07 JSON Schema whose defaults are the example's values. Its objects take exactly the members of
 * the example, and its lists items like the first one, or any when the example's differ.
 */
export async function jsonSchemaFromJson(example: JsonValue): Promise<JsonObject> {
  if (isDeeperThan(example, MAX_DEPTH)) {
    throw new TypeError(`The example values have more than ${MAX_DEPTH} levels.`);
  }
  return {
    $schema: 'http://json-schema.org/draft-07/schema#',
    ...schemaOf(example),
    title: 'Root',
  };
}

function schemaOf(example: JsonValue): JsonObject {
  if (example === null) return {}; // "nothing yet" doesn't tell what may come
  if (typeof example !== 'object') return { type: typeof example, default: example };
  if (isList(example)) {
    const [first, ...others] = example;
    const items = first === undefined ? undefined : schemaOf(first);
    const fitAll = items !== undefined && others.every((item) => fits(item, items));
    return fitAll ? { type: 'array', items } : { type: 'array' };
  }
  const properties: Record<string, JsonValue> = {};
  for (const [name, member] of Object.entries(example)) {
    const schema = schemaOf(member);
    const titled = schema['type'] === 'object' ? { ...schema, title: titleOf(name) } : schema;
    setOwn<JsonValue>(properties, name, titled);
  }
  return {
    type: 'object',
    properties,
    required: Object.keys(example).toSorted(),
    additionalProperties: false,
  };
}

/** Whether the value passes a schema that was made from another one. */
function fits(value: JsonValue, { type, items, properties }: JsonObject): boolean {
  if (type === undefined) return true;
  if (value === null) return false;
  if (typeof value !== 'object') return type === typeof value;
  if (isList(value)) {
    return (
      type === 'array' &&
      (items === undefined || value.every((item) => fits(item, items as JsonObject)))
    );
  }
  if (type !== 'object') return false;
  const schemas = properties as Readonly<Record<string, JsonObject>>;
  const members = Object.entries(value);
  return (
    members.length === Object.keys(schemas).length &&
    members.every(([name, member]) => {
      const schema = getOwn(schemas, name);
      return schema !== undefined && fits(member, schema);
    })
  );
}

function isList(value: object): value is readonly JsonValue[] {
  return Array.isArray(value);
}

/** "boltHoles" and "bolt_holes" become "Bolt Holes". */
function titleOf(propertyName: string): string {
  return propertyName
    .replaceAll(/(\p{Ll}|\d)(?=\p{Lu})/gu, '$1 ')
    .split(/[\s_-]+/)
    .filter((word) => word !== '')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}

/**
 * The one JSON Schema type that covers all the given ones, or nothing. Absent entries don't count. For forms that have one
 * input for values of several schemas.
 */
export function getCommonTypeFromArrayOfTypes(
  types: readonly (string | undefined)[],
): string | undefined {
  const names = new Set(types.filter((type) => type !== undefined));
  if (names.has('number')) names.delete('integer');
  const [only] = names;
  return names.size === 1 ? only : undefined;
}
