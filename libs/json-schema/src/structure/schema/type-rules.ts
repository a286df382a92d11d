/*
 * Checks the `type` and the `name` of one schema. The value of `type` is sorted by its shape: an
 * array goes to the union check, a record to the reference check, and text is looked up among the
 * built-in types. Findings go through the node's `report`, which places them below the schema.
 */
import { getOwn, isPlainRecord } from '@zorlen/core';
import { shown } from '../findings.ts';
import { isBinaryEncoding } from '../text-forms.ts';
import { compoundTypes, primitiveTypes } from '../types.ts';
import type { SchemaNode } from './schema-node.ts';

/** `type` is the name of a built-in type, a reference to a defined one, or a union of both. */
export function checkType(node: SchemaNode): void {
  const { schema, report } = node;
  if (Object.hasOwn(schema, '$ref')) {
    report('SCHEMA_REF_NOT_IN_TYPE', 'a $ref stands inside type only', '$ref');
  }
  checkName(node);
  // Left to checkSchemaAt, which knows whether this schema may go without a type.
  if (!Object.hasOwn(schema, 'type')) return;
  const type = schema['type'];
  if (Array.isArray(type)) checkUnion(node, type);
  else if (isPlainRecord(type)) checkReference(node, type, 'type');
  else if (typeof type !== 'string') {
    report('SCHEMA_KEYWORD_INVALID_TYPE', `${shown(type)} is no type`, 'type');
  } else if (!primitiveTypes.has(type) && !compoundTypes.has(type)) {
    report('SCHEMA_TYPE_INVALID', `there is no type ${shown(type)}`, 'type');
  } else if (type === 'binary') checkEncoding(node);
}

function checkEncoding({ schema, report }: SchemaNode): void {
  // An absent or null encoding counts as base64.
  const encoding = getOwn(schema, 'contentEncoding') ?? 'base64';
  if (isBinaryEncoding(encoding)) return;
  const message = `${shown(encoding)} is no known encoding`;
  report('SCHEMA_KEYWORD_INVALID_TYPE', message, 'contentEncoding');
}

/**
 * A name is optional. `hex_head` passes; `hex-head` and `2nd` don't.
 */
function checkName({ schema, report }: SchemaNode): void {
  if (!Object.hasOwn(schema, 'name')) return;
  const name = schema['name'];
  if (typeof name !== 'string') {
    report('SCHEMA_KEYWORD_INVALID_TYPE', 'name has to be text', 'name');
  } else if (!/^[A-Za-z_]\w*$/.test(name)) {
    report('SCHEMA_NAME_INVALID', `${shown(name)} is no identifier`, 'name');
  }
}

function checkUnion(node: SchemaNode, members: readonly unknown[]): void {
  if (members.length === 0) {
    node.report('SCHEMA_TYPE_ARRAY_EMPTY', 'the union has no types', 'type');
  }
  for (const [index, member] of members.entries()) {
    // A union names compound types by reference only: in `['string', 'object']` the second member
    // is reported at `type/1`. A member that is neither text nor a record isn't in the set and
    // gets the same finding.
    if (isPlainRecord(member)) checkReference(node, member, 'type', index);
    else if (!primitiveTypes.has(member as string)) {
      const message = `${shown(member)} is no primitive type; define it and refer to it`;
      node.report('SCHEMA_TYPE_INVALID', message, 'type', index);
    }
  }
}

function checkReference(
  { findType, report }: SchemaNode,
  member: Readonly<Record<string, unknown>>,
  ...place: (string | number)[]
): void {
  if (!Object.hasOwn(member, '$ref')) {
    report('SCHEMA_TYPE_OBJECT_MISSING_REF', 'an object in type has a $ref', ...place);
    return;
  }
  // The target has to be found before its `abstract` is read, so a reference gets one finding at
  // most.
  const target = findType(member['$ref']);
  if (target === undefined) {
    report('SCHEMA_REF_NOT_FOUND', `${shown(member['$ref'])} names no type`, ...place);
  } else if (getOwn(target, 'abstract') === true) {
    report(
      'SCHEMA_TYPE_INVALID',
      `${shown(member['$ref'])} is abstract: it has no values`,
      ...place,
    );
  }
}
