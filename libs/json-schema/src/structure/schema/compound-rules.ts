/*
 * Checks the keywords that give a compound type its parts: the kind of value each may hold, which
 * of them a type can't do without, the order of a tuple and the names in `required`. The checks
 * share nothing but the node and say what they find through its `report`, so a fault found by one
 * doesn't stop the next. Each therefore tests the shape of a value again before walking it. Names
 * are looked up among the schema's own properties and those of its ancestors, so inherited ones
 * count as declared.
 */
import { getOwn, isPlainRecord } from '@zorlen/core';
import { shown, type StructureFinding } from '../findings.ts';
import { ancestorsOf, propertiesOf } from '../inheritance.ts';
import { schemaListKeywords } from '../keywords.ts';
import type { SchemaNode } from './schema-node.ts';

/** What compound types are made of. */
export function checkCompound(node: SchemaNode): void {
  checkKinds(node);
  checkParts(node);
  checkTuple(node);
  checkRequired(node);
}

type Code = StructureFinding['code'];

const recordKeywords: readonly (readonly [keyword: string, code: Code])[] = [
  ['properties', 'SCHEMA_PROPERTIES_NOT_OBJECT'],
  ['choices', 'SCHEMA_CHOICES_NOT_OBJECT'],
  ['patternProperties', 'SCHEMA_KEYWORD_INVALID_TYPE'],
  ['patternKeys', 'SCHEMA_KEYWORD_INVALID_TYPE'],
];

function checkKinds({ schema, report }: SchemaNode): void {
  for (const [keyword, code] of recordKeywords) {
    // Presence is tested by own key, so an absent keyword passes while `properties: []` is
    // reported.
    const isWrong = Object.hasOwn(schema, keyword) && !isPlainRecord(schema[keyword]);
    if (isWrong) report(code, `${keyword} has to be an object`, keyword);
  }
  for (const keyword of schemaListKeywords) {
    const schemas = getOwn(schema, keyword);
    if (schemas === undefined) continue;
    if (!Array.isArray(schemas)) {
      report('SCHEMA_COMPOSITION_NOT_ARRAY', `${keyword} has to be a list`, keyword);
    } else if (schemas.length === 0) {
      report('SCHEMA_COMPOSITION_EMPTY', `${keyword} has no schemas`, keyword);
    }
  }
  // An absent keyword counts as `true`, which spares it the report below.
  const additional = getOwn(schema, 'additionalProperties') ?? true;
  if (typeof additional !== 'boolean' && !isPlainRecord(additional)) {
    const message = 'additionalProperties is true, false or a schema';
    report('SCHEMA_ADDITIONAL_PROPERTIES_INVALID', message, 'additionalProperties');
  }
}

function checkParts({ schema, report }: SchemaNode): void {
  const has = (...keywords: string[]): boolean =>
    keywords.some((key) => Object.hasOwn(schema, key));
  // Only a plain type name matches a case. A union or a reference falls through, as its parts
  // belong to the types it names.
  switch (schema['type']) {
    case 'array':
    case 'set':
      // `contains` alone is enough: `{ type: 'array', contains: { type: 'string' } }` passes
      // without `items`.
      if (!has('items', 'contains')) {
        report('SCHEMA_ARRAY_MISSING_ITEMS', 'the type of the items is missing');
      }
      break;
    case 'map':
      if (!has('values')) report('SCHEMA_MAP_MISSING_VALUES', 'the type of the values is missing');
      break;
    case 'tuple':
      // `$extends` may stand in for `properties`, since a tuple can inherit all of them. The order
      // itself has to be present either way.
      if (!has('tuple') || !has('properties', '$extends')) {
        report('SCHEMA_TUPLE_MISSING_DEFINITION', 'a tuple has properties and their order');
      }
      break;
    case 'choice':
      if (!has('choices')) report('SCHEMA_CHOICE_MISSING_CHOICES', 'the choices are missing');
      if (has('selector') && typeof schema['selector'] !== 'string') {
        report('SCHEMA_KEYWORD_INVALID_TYPE', 'selector has to be a name', 'selector');
      }
      break;
  }
}

function checkTuple({ schema, findType, report }: SchemaNode): void {
  const order = getOwn(schema, 'tuple');
  if (order === undefined) return;
  if (!Array.isArray(order)) {
    report('SCHEMA_TUPLE_ORDER_NOT_ARRAY', 'tuple has to be a list of names', 'tuple');
    return;
  }
  // Without a usable line of ancestors only the schema's own properties count; checkInheritance
  // reports the line itself.
  const declared = propertiesOf([schema, ...(ancestorsOf(findType, schema) ?? [])]);
  const listed = new Set<unknown>();
  for (const [index, name] of order.entries()) {
    // Entries may be of any kind, and the cast only satisfies the compiler. With the one property
    // `a` and the order `['b']`, `b` is reported at /tuple/0 here and `a` at /tuple by the loop
    // below.
    if (!declared.has(name as string) || listed.has(name)) {
      const message = `${shown(name)} is no declared property, or listed twice`;
      report('SCHEMA_REQUIRED_PROPERTY_NOT_DEFINED', message, 'tuple', index);
    }
    listed.add(name);
  }
  // Just the schema's own properties are looked for here, so an inherited one that is left out
  // gives no report.
  for (const name of propertiesOf([schema]).keys()) {
    if (listed.has(name)) continue;
    report('SCHEMA_REQUIRED_PROPERTY_NOT_DEFINED', `tuple leaves out ${shown(name)}`, 'tuple');
  }
}

/** `required` lists names, or sets of names of which exactly one has to be complete. */
function checkRequired({ schema, types, findType, report }: SchemaNode): void {
  const required = getOwn(schema, 'required');
  if (required === undefined) return;
  // Nothing is claimed when the types are unknown. After a report the list is still examined, so
  // one keyword can give several findings.
  if (types !== undefined && !types.has('object')) {
    report('SCHEMA_CONSTRAINT_INVALID_FOR_TYPE', 'required is for objects', 'required');
  }
  if (!Array.isArray(required)) {
    report('SCHEMA_REQUIRED_NOT_ARRAY', 'required has to be a list', 'required');
    return;
  }
  // The first entry settles the form for the whole list. In `['a', ['b']]` it is a name, so the
  // set at index 1 is reported. An empty list has no first entry and passes.
  const hasSets = Array.isArray(required[0]);
  const ancestors = ancestorsOf(findType, schema) ?? [];
  // Elsewhere the properties may be declared by a referenced type or by a neighbour.
  const declared = schema['type'] === 'object' ? propertiesOf([schema, ...ancestors]) : undefined;
  for (const [index, entry] of required.entries()) {
    const names = hasSets && Array.isArray(entry) ? entry : [entry];
    const isSound =
      hasSets === Array.isArray(entry) && names.every((name) => typeof name === 'string');
    if (!isSound) {
      const message = 'required lists names, or lists of names';
      report('SCHEMA_REQUIRED_ITEM_NOT_STRING', message, 'required', index);
      continue;
    }
    for (const name of names as string[]) {
      if (declared === undefined || declared.has(name)) continue;
      const message = `${shown(name)} is no declared property`;
      // The path ends at the entry of `required`, even for a name inside a set; the message tells
      // which name is meant.
      report('SCHEMA_REQUIRED_PROPERTY_NOT_DEFINED', message, 'required', index);
    }
  }
}
