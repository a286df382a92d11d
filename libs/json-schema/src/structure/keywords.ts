import { isPlainRecord } from '@zorlen/core';

/** Keywords whose value is one schema; `additionalProperties` may be a boolean instead. */
export const schemaKeywords: ReadonlySet<string> = new Set([
  'items',
  'values',
  'additionalProperties',
  'contains',
  'has',
  'propertyNames',
  'keyNames',
  'not',
  'if',
  'then',
  'else',
]);

/** Keywords whose value is a list of schemas. */
export const schemaListKeywords: ReadonlySet<string> = new Set(['allOf', 'anyOf', 'oneOf']);

/** Keywords whose value is instance data or plain text: nothing in it is a schema. */
const dataKeywords: ReadonlySet<string> = new Set([
  'const',
  'enum',
  'default',
  'examples',
  'required',
  'tuple',
  'dependentRequired',
  'altnames',
  'altenums',
  'descriptions',
  'symbols',
  '$uses',
  '$offers',
]);

/** Keywords whose value has names (or expressions) for keys, and schemas below them. */
export const nameMapKeywords: ReadonlySet<string> = new Set([
  'properties',
  'definitions',
  'choices',
  'patternProperties',
  'patternKeys',
]);

/**
 * What stands at a place of a schema document:
 * - `schema`: a record whose keys are keywords, or a list of such records;
 * - `names`: a record whose keys are names and whose values are schemas;
 * - `namespace`: like `names`, but its values may be namespaces again;
 * - `data`: no schema, however deep.
 */
export type SchemaRole = 'schema' | 'names' | 'namespace' | 'data';

/** The role of a member, told from its parent's. A walk that skips this takes names for keywords. */
export function roleOfMember(parent: SchemaRole, key: string, value: unknown): SchemaRole {
  if (parent === 'data') return 'data';
  if (parent === 'names') return 'schema';
  if (parent === 'namespace') return isTypeDefinition(value) ? 'schema' : 'namespace';
  if (key === 'definitions') return 'namespace';
  if (nameMapKeywords.has(key)) return 'names';
  return dataKeywords.has(key) ? 'data' : 'schema';
}

/** Tells a type under `definitions` from a namespace of further types. */
export function isTypeDefinition(value: unknown): boolean {
  return isPlainRecord(value) && (Object.hasOwn(value, 'type') || hasComposition(value));
}

function hasComposition(schema: object): boolean {
  return [...schemaListKeywords, 'not', 'if'].some((keyword) => Object.hasOwn(schema, keyword));
}
