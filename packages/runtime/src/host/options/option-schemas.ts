/*
 * Works on JSON Schemas that are paired with their default values: merges two of them, removes
 * named options from one, and reads the defaults that a schema states. A merge either goes into
 * each branch of the target's union or joins the two property lists, and a name that both sides
 * use is an error. The small readers at the end turn a missing or odd keyword into an empty value,
 * so the exported functions needn't check for it. Inputs are left unchanged.
 */
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { SchemaWithDefaults } from '../../contracts/capabilities.ts';

/**
 * These names serve only the error messages.
 */
export interface SchemaOwners {
  readonly source: string;
  readonly target: string;
}

/** One schema for the options of an export and of the transcoder that its files go through. */
export function mergeJsonSchemas(
  source: SchemaWithDefaults,
  target: SchemaWithDefaults,
  owners: SchemaOwners = { source: 'source schema', target: 'target schema' },
): SchemaWithDefaults {
  if (isEmpty(target.schema)) return source;
  if (isEmpty(source.schema)) return target;
  const defaults = { ...source.defaults, ...target.defaults };

  const union = unionOf(target.schema);
  if (union) {
    // Each branch is merged as if it were the whole target. Only the schema of that result is
    // used, since the defaults are already joined for the union as a whole.
    const branches = union.branches.map((schema) => {
      if (isPlainRecord(schema))
        return mergeJsonSchemas(source, { ...target, schema }, owners).schema;
      throw new TypeError(`Cannot merge ${owners.source} into a boolean ${owners.target} branch.`);
    });
    return { schema: { ...target.schema, [union.keyword]: branches }, defaults };
  }

  const [own, added] = [propertiesOf(source.schema), propertiesOf(target.schema)];
  // `Object.hasOwn` keeps an option named `toString` from colliding with what each object
  // inherits.
  const collisions = Object.keys(added).filter((name) => Object.hasOwn(own, name));
  if (collisions.length > 0) {
    throw new Error(
      `Export option schema collision between ${owners.source} and ${owners.target}: ${collisions.join(', ')}. Rename one owner's option or pin the source option on the transcoder edge.`,
    );
  }
  // Source names come first: `['quality']` and `['precision']` give `['quality', 'precision']`.
  const required = new Set([...requiredOf(source.schema), ...requiredOf(target.schema)]);
  return {
    schema: {
      ...source.schema,
      properties: { ...own, ...added },
      ...(required.size > 0 && { required: [...required] }),
    },
    defaults,
  };
}

/** Leaves out options that callers can't choose. */
export function omitJsonSchemaProperties(
  entry: SchemaWithDefaults,
  names: readonly string[],
): SchemaWithDefaults {
  if (names.length === 0) return entry;
  const { schema, defaults } = entry;
  // Taken out here, so that `required` comes back only if names remain in it.
  const { required: _, ...others } = schema;
  const required = requiredOf(schema).filter((name) => !names.includes(String(name)));
  return {
    schema: {
      ...others,
      properties: without(propertiesOf(schema), names),
      ...(required.length > 0 && { required }),
    },
    defaults: without(defaults, names),
  };
}

/** The default values that a schema tells of its members; those of a union are its first branch's. */
export function inputDefaults(schema: JsonObject): JsonObject {
  // Only the first branch is asked, as defaults of alternative branches may contradict each other.
  const firstBranch = unionOf(schema)?.branches[0];
  // The presence of the key decides, so a default of `null` or `false` counts. Boolean property
  // schemas have no place for one.
  const own = Object.entries(propertiesOf(schema)).flatMap(([name, property]) =>
    isPlainRecord(property) && 'default' in property ? [[name, property['default']]] : [],
  );
  // Properties beside the union are spread last and win over its branch.
  return {
    ...(isPlainRecord(firstBranch) && inputDefaults(firstBranch)),
    ...Object.fromEntries(own),
  };
}

function unionOf(schema: JsonObject) {
  // `anyOf` is looked for first, so it is the one used if a schema has both.
  for (const keyword of ['anyOf', 'oneOf']) {
    const branches = schema[keyword];
    if (Array.isArray(branches)) return { keyword, branches: branches as readonly JsonValue[] };
  }
  return undefined;
}

function propertiesOf({ properties }: JsonObject): JsonObject {
  return isPlainRecord(properties) ? properties : {};
}

function requiredOf({ required }: JsonObject): readonly JsonValue[] {
  return Array.isArray(required) ? required : [];
}

function without(record: JsonObject, names: readonly string[]): JsonObject {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)));
}

function isEmpty(schema: JsonObject): boolean {
  return Object.keys(schema).length === 0;
}
