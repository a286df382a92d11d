/*
 * Translates the object keywords of a node into an `object` schema of the parameter dialect, with
 * the schemas of members going through `project`. What the presence of a member asks for is split
 * in two: lists of names stay here as `dependentRequired`, while schemas are given out by
 * `dependentSchemasOf` as conditions for the node's `allOf`. Both read through `dependenciesOf`,
 * which treats the draft-07 keyword and its two successors alike.
 */
import { escapeSegment, isEqual, setOwn, type PlainRecord } from '@zorlen/core';
import type { ProjectSchema } from './authored-schema.ts';
import { pickPresent } from './pick-present.ts';
import { unsupported } from './projection-error.ts';

const countKeywords = ['minProperties', 'maxProperties'];
export const objectKeywords = [
  'properties',
  'required',
  'additionalProperties',
  'patternProperties',
  'propertyNames',
  'dependencies',
  'dependentRequired',
  ...countKeywords,
];

export function objectSchema(
  node: PlainRecord,
  pointer: string,
  project: ProjectSchema,
): PlainRecord {
  const { additionalProperties = true, patternProperties, propertyNames } = node;
  const isOpen = additionalProperties === true || isEqual(additionalProperties, {});
  if (patternProperties !== undefined && !isOpen) {
    // JSON Structure judges a name that matches a pattern as an additional one too.
    return unsupported('patternProperties beside additionalProperties', pointer);
  }
  const schema: PlainRecord = { type: 'object', ...pickPresent(node, countKeywords) };
  const properties = projectMembers(node.properties, `${pointer}/properties`, project);
  // Projected even if it admits anything, because required names that aren't declared take this
  // schema. With `required: ['a']`, no properties and numbers as additional ones, `a` is declared
  // as a number.
  const additional = project(additionalProperties, `${pointer}/additionalProperties`);
  const required = (node.required ?? []) as string[];
  for (const name of required) {
    // JSON Structure requires only declared names: this one gets the schema that judges it anyway.
    if (!Object.hasOwn(properties, name)) setOwn<unknown>(properties, name, additional);
  }
  // This has to follow the loop above, which may have filled an empty `properties`.
  if (Object.keys(properties).length > 0) schema.properties = properties;
  if (required.length > 0) schema.required = required;
  if (!isOpen) schema.additionalProperties = additionalProperties === false ? false : additional;
  if (patternProperties !== undefined) {
    const place = `${pointer}/patternProperties`;
    schema.patternProperties = projectMembers(patternProperties, place, project);
  }
  if (propertyNames !== undefined) {
    // Names of members are strings, so the schema is projected with that type known.
    schema.propertyNames = project(propertyNames, `${pointer}/propertyNames`, ['string']);
  }
  const dependencies = dependenciesOf(node).filter(([, needed]) => Array.isArray(needed));
  if (dependencies.length > 0) schema.dependentRequired = Object.fromEntries(dependencies);
  return schema;
}

function projectMembers(schemas: unknown, pointer: string, project: ProjectSchema): PlainRecord {
  const projected: PlainRecord = {};
  for (const [name, schema] of Object.entries((schemas ?? {}) as PlainRecord)) {
    // `setOwn` keeps a member named `__proto__` as an own one, which plain assignment would not.
    setOwn<unknown>(projected, name, project(schema, `${pointer}/${escapeSegment(name)}`));
  }
  return projected;
}

/** The schemas that apply only to objects with a certain member. Each becomes: without the member, or so. */
export function dependentSchemasOf(
  node: PlainRecord,
  pointer: string,
  project: ProjectSchema,
): PlainRecord[] {
  return dependenciesOf(node)
    .filter(([, needed]) => !Array.isArray(needed))
    .map(([name, needed]) => {
      // The condition goes through `project` itself, so the required name gets declared as in any
      // other object.
      const withMember = project({ type: 'object', required: [name] }, pointer);
      const place = `${pointer}/dependencies/${escapeSegment(name)}`;
      // If `c` asks that `d` be a string, `{ d: 1 }` passes by the first alternative, as it has no
      // `c`. `{ c: 1, d: 1 }` is left with the second and fails.
      return { anyOf: [{ not: withMember }, project(needed, place, ['object'])] };
    });
}

/** Names with what their presence asks for: a list of other names, or a schema. */
function dependenciesOf(node: PlainRecord): [string, unknown][] {
  return ['dependencies', 'dependentRequired', 'dependentSchemas'].flatMap((keyword) =>
    Object.entries((node[keyword] ?? {}) as PlainRecord),
  );
}
