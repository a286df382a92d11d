/*
 * Checks that `const` and the entries of `enum` are values of the schema's one primitive type.
 * Both go through the same check; entries of `enum` bring their index, so `[1, 200]` for an int8
 * is reported at /enum/1.
 */
import { getOwn } from '@zorlen/core';
import { equalityKey } from '../equality.ts';
import { shown } from '../findings.ts';
import { primitiveFault, primitiveTypes } from '../types.ts';
import type { SchemaNode } from './schema-node.ts';

/** `const` and `enum`, which are for one primitive type. */
export function checkConstants(node: SchemaNode): void {
  const { schema, report } = node;
  if (Object.hasOwn(schema, 'const')) checkConstant(node, schema['const'], 'const');
  if (!Object.hasOwn(schema, 'enum')) return;
  const values = schema['enum'];
  if (!Array.isArray(values)) {
    report('SCHEMA_ENUM_NOT_ARRAY', 'enum has to be a list', 'enum');
    return;
  }
  if (values.length === 0) report('SCHEMA_ENUM_EMPTY', 'enum has no values', 'enum');
  // Equal values share a key and collapse in the set: `[0, -0]` leaves one key for two values.
  if (new Set(values.map(equalityKey)).size < values.length) {
    report('SCHEMA_ENUM_DUPLICATES', 'enum has the same value twice', 'enum');
  }
  for (const [index, value] of values.entries()) checkConstant(node, value, 'enum', index);
}

function checkConstant(
  { schema, report }: SchemaNode,
  value: unknown,
  keyword: string,
  ...index: number[]
): void {
  const type = getOwn(schema, 'type');
  if (type === undefined) return;
  if (typeof type !== 'string' || !primitiveTypes.has(type)) {
    // The index is missing for `const` and 0 for the first entry, and both are falsy. Later
    // entries return here, so a long `enum` gives a single report.
    if (index[0]) return; // said once is enough
    const message = `${keyword} is for a single primitive type`;
    report('SCHEMA_CONSTRAINT_INVALID_FOR_TYPE', message, keyword);
    return;
  }
  const fault = primitiveFault(
    type,
    value,
    getOwn(schema, 'contentEncoding') as string | undefined,
  );
  if (fault !== undefined) {
    report('SCHEMA_KEYWORD_INVALID_TYPE', `${shown(value)} is no ${type}`, keyword, ...index);
  }
}
