/*
 * Checks what only the root of a document carries: its identifiers and name, the names it uses,
 * and what its values are. The last is told either by `$root`, which points at a definition, or by
 * a type at the root itself; a document with definitions alone passes as well.
 */
import { getOwn } from '@zorlen/core';
import { isTypeDefinition } from '../keywords.ts';
import type { SchemaNode } from './schema-node.ts';

/** What the root of a schema document has to say about the document. */
export function checkDocumentKeywords(root: SchemaNode): void {
  const { schema, report } = root;
  for (const keyword of ['$schema', '$id']) {
    const uri = getOwn(schema, keyword);
    // A missing keyword fails as well. `URL.canParse` gets no base, so a relative text such as
    // `'extended'` is refused.
    if (typeof uri !== 'string' || !URL.canParse(uri)) {
      report('SCHEMA_KEYWORD_INVALID_TYPE', `${keyword} has to be an absolute URI`, keyword);
    }
  }
  if (!Object.hasOwn(schema, 'name')) {
    report('SCHEMA_KEYWORD_INVALID_TYPE', 'the document has no name', 'name');
  }
  const uses = getOwn(schema, '$uses') ?? [];
  if (!Array.isArray(uses) || !uses.every((name) => typeof name === 'string')) {
    report('SCHEMA_KEYWORD_INVALID_TYPE', '$uses has to be a list of names', '$uses');
  }
  if (Object.hasOwn(schema, 'type') && typeof schema['type'] !== 'string') {
    const message = 'the root type is a plain name; define other types and point $root at them';
    report('SCHEMA_KEYWORD_INVALID_TYPE', message, 'type');
  }
  if (Object.hasOwn(schema, '$root')) checkRootReference(root);
  else if (!isTypeDefinition(schema) && !Object.hasOwn(schema, 'definitions')) {
    report('SCHEMA_ROOT_MISSING_TYPE', 'the document has neither a type nor definitions');
  }
}

function checkRootReference({ schema, findType, report }: SchemaNode): void {
  if (Object.hasOwn(schema, 'type')) {
    report('SCHEMA_KEYWORD_INVALID_TYPE', '$root and type exclude each other', '$root');
  }
  // The target is looked up even if `type` stands beside `$root`, so both faults can show at once.
  const target = findType(schema['$root']);
  if (target === undefined) {
    report('SCHEMA_REF_NOT_FOUND', '$root names no type', '$root');
  } else if (target['abstract'] === true) {
    report('SCHEMA_TYPE_INVALID', 'an abstract type has no values', '$root');
  }
}
