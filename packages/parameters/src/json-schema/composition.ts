/*
 * Projects the keywords by which a node combines schemas, such as `allOf`, `not` or `if`, at the
 * places they were written. The nested schemas are handed the types known for the node's values.
 * Schemas that depend on a member have no counterpart of their own and join `allOf`.
 */
import type { PlainRecord } from '@zorlen/core';
import type { JsonType, ProjectSchema } from './authored-schema.ts';
import { dependentSchemasOf } from './object-schema.ts';

const listKeywords = ['allOf', 'anyOf', 'oneOf'];
const schemaKeywords = ['not', 'if', 'then', 'else'];

export function combinesSchemas(node: PlainRecord): boolean {
  const keywords = [...listKeywords, ...schemaKeywords, 'dependentSchemas'];
  return keywords.some((keyword) => node[keyword] !== undefined);
}

/** The schemas that a node combines. They judge its own values, so they know the types of these. */
export function compositionOf(
  node: PlainRecord,
  pointer: string,
  project: ProjectSchema,
  types: readonly JsonType[] | undefined,
): PlainRecord {
  const combined: PlainRecord = {};
  for (const keyword of listKeywords) {
    const schemas = node[keyword];
    if (!Array.isArray(schemas)) continue;
    combined[keyword] = schemas.map((schema, index) =>
      project(schema, `${pointer}/${keyword}/${index}`, types),
    );
  }
  for (const keyword of schemaKeywords) {
    if (node[keyword] === undefined) continue;
    combined[keyword] = project(node[keyword], `${pointer}/${keyword}`, types);
  }
  const dependent = dependentSchemasOf(node, pointer, project);
  if (dependent.length > 0) {
    // Appending keeps the authored conditions: two members of `allOf` and one dependent schema
    // give three, and all of them have to hold.
    combined.allOf = [...((combined.allOf as unknown[] | undefined) ?? []), ...dependent];
  }
  return combined;
}
