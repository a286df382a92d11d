/*
 * Checks `abstract` and `$extends`: their values, the types that may have them, and the line of
 * ancestors behind a type. Findings add up, except that inherited properties are compared only
 * when that line is complete and free of cycles.
 */
import { shown } from '../findings.ts';
import { ancestorsOf, baseReferences, propertiesOf } from '../inheritance.ts';
import type { SchemaNode } from './schema-node.ts';

/** `abstract` and `$extends`. */
export function checkInheritance(node: SchemaNode): void {
  if (Object.hasOwn(node.schema, 'abstract')) checkAbstract(node);
  if (Object.hasOwn(node.schema, '$extends')) checkBases(node);
}

function checkAbstract({ schema, types, report }: SchemaNode): void {
  if (typeof schema['abstract'] !== 'boolean') {
    report('SCHEMA_KEYWORD_INVALID_TYPE', 'abstract has to be true or false', 'abstract');
  }
  // Unknown types skip the test, and a union passes if one member is an object or a tuple.
  if (types?.isDisjointFrom(new Set(['object', 'tuple']))) {
    const message = 'only objects and tuples can be abstract';
    report('SCHEMA_CONSTRAINT_INVALID_FOR_TYPE', message, 'abstract');
  }
  if (schema['abstract'] === true && Object.hasOwn(schema, 'additionalProperties')) {
    const message = 'an abstract type is always open to further properties';
    report('SCHEMA_KEYWORD_INVALID_TYPE', message, 'additionalProperties');
  }
}

function checkBases({ schema, types, findType, report }: SchemaNode): void {
  const references = baseReferences(schema);
  if (references.length === 0) report('SCHEMA_KEYWORD_EMPTY', '$extends names no type', '$extends');
  for (const reference of references) {
    if (typeof reference !== 'string') {
      report('SCHEMA_KEYWORD_INVALID_TYPE', '$extends holds references', '$extends');
    } else if (findType(reference) === undefined) {
      report('SCHEMA_REF_NOT_FOUND', `${shown(reference)} names no type`, '$extends');
    }
  }
  if (types?.isDisjointFrom(new Set(['object', 'tuple', 'choice']))) {
    const message = 'only objects, tuples and choices can extend a type';
    report('SCHEMA_CONSTRAINT_INVALID_FOR_TYPE', message, '$extends');
  }
  const ancestors = ancestorsOf(findType, schema);
  // No result means that the line of ancestors is longer than the walk allows.
  if (ancestors === undefined) {
    report('SCHEMA_MAX_DEPTH_EXCEEDED', 'the type extends too many others', '$extends');
  } else if (ancestors.has(schema)) {
    report('SCHEMA_REF_CIRCULAR', 'the type extends itself', '$extends');
  } else {
    const inherited = propertiesOf(ancestors);
    // A property may be declared only once along the line: with `id` in the base, declaring `id`
    // again is reported at /properties/id, even with the same type.
    for (const name of propertiesOf([schema]).keys()) {
      if (!inherited.has(name)) continue;
      const message = `${shown(name)} is inherited already`;
      report('SCHEMA_KEYWORD_INVALID_TYPE', message, 'properties', name);
    }
  }
}
