import { isWireJson, type JsonObject, type JsonValue } from '@zorlen/core';

const jsonSchemaTypes: readonly unknown[] = [
  'array',
  'boolean',
  'integer',
  'null',
  'number',
  'object',
  'string',
];

/**
 * Whether the value is plain data that looks like a JSON Schema object. Other keywords are not examined. For whoever gets a
 * schema from another process.
 */
export function isJsonSchema(value: unknown): value is JsonObject {
  return isWireJson(value) && looksLikeSchema(value);
}

function looksLikeSchema(value: JsonValue): boolean {
  if (!isObject(value)) return false;
  const { type, properties, required } = value;
  return (
    (type === undefined || listOf(type).every((name) => jsonSchemaTypes.includes(name))) &&
    (properties === undefined ||
      (isObject(properties) &&
        Object.values(properties).every(
          (property) => typeof property === 'boolean' || looksLikeSchema(property),
        ))) &&
    (required === undefined ||
      (Array.isArray(required) && required.every((name) => typeof name === 'string')))
  );
}

function isObject(value: JsonValue): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function listOf(value: JsonValue): readonly JsonValue[] {
  return Array.isArray(value) ? value : [value];
}
