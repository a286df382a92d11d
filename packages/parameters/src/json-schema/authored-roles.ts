// What stands at each place of a JSON Schema (draft-07 and 2020-12), told from the keywords above it.

export type AuthoredRole = 'schema' | 'schema-map' | 'schema-array' | 'dependency-map' | 'data';

const schemaMapKeywords = new Set([
  'properties',
  'patternProperties',
  'definitions',
  '$defs',
  'dependentSchemas',
]);
const schemaListKeywords = new Set(['allOf', 'anyOf', 'oneOf', 'prefixItems']);
const schemaKeywords = new Set([
  'items',
  'additionalItems',
  'unevaluatedItems',
  'contains',
  'additionalProperties',
  'unevaluatedProperties',
  'propertyNames',
  'contentSchema',
  'not',
  'if',
  'then',
  'else',
]);

/** The role of a member. A walk that skips this takes property names for keywords, and values for schemas. */
export function childRole(parent: AuthoredRole, key: string, value: unknown): AuthoredRole {
  if (parent === 'data') return 'data';
  if (parent === 'dependency-map') return Array.isArray(value) ? 'data' : 'schema';
  if (parent !== 'schema') return 'schema';
  if (key === 'dependencies') return 'dependency-map';
  if (schemaMapKeywords.has(key)) return 'schema-map';
  if (schemaListKeywords.has(key) || (key === 'items' && Array.isArray(value))) {
    return 'schema-array';
  }
  return schemaKeywords.has(key) ? 'schema' : 'data';
}
