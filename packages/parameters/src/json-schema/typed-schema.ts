import { isEqual, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { arrayKeywords, arraySchema } from './array-schema.ts';
import type { JsonType, ProjectSchema } from './authored-schema.ts';
import { pickPresent } from './pick-present.ts';
import { formatWidths } from './numeric-formats.ts';
import { objectKeywords, objectSchema } from './object-schema.ts';
import { unsupported } from './projection-error.ts';

const textKeywords = [
  'minLength',
  'maxLength',
  'pattern',
  'format',
  'contentEncoding',
  'contentMediaType',
];
export const numberKeywords = [
  'minimum',
  'maximum',
  'exclusiveMinimum',
  'exclusiveMaximum',
  'multipleOf',
];
const typedKeywords = [...textKeywords, ...numberKeywords, ...arrayKeywords, ...objectKeywords];

/** Whether a node itself says anything about its values, beside combining other schemas. */
export function judgesValues(node: PlainRecord): boolean {
  return ['type', 'enum', 'const', ...typedKeywords].some((key) => node[key] !== undefined);
}

/**
 * What a node says about the values of one type; nothing when it rules them all out. In JSON Schema a
 * keyword judges the values of its type and lets all others pass, in JSON Structure it needs its type.
 */
export function typedSchemaOf(
  node: PlainRecord,
  type: JsonType,
  pointer: string,
  project: ProjectSchema,
): PlainRecord | undefined {
  const choices = choicesOf(node)?.filter(typeTests[type]);
  if (choices?.length === 0) return undefined;
  if (choices && (type === 'object' || type === 'array')) {
    return unsupported('a choice among objects or lists', pointer);
  }
  const schema = constraintsOf(node, type, pointer, project);
  if (!choices || type === 'null') return schema;
  // JSON Schema lets a choice stand there twice.
  return node.const === undefined
    ? { ...schema, enum: [...new Set(choices)] }
    : { ...schema, const: node.const };
}

function choicesOf({ enum: listed, const: only }: PlainRecord): unknown[] | undefined {
  if (only === undefined) return listed as unknown[] | undefined;
  return ((listed as unknown[] | undefined) ?? [only]).filter((choice) => isEqual(choice, only));
}

const typeTests: Readonly<Record<JsonType, (value: unknown) => boolean>> = {
  null: (value) => value === null,
  boolean: (value) => typeof value === 'boolean',
  integer: Number.isInteger,
  number: (value) => typeof value === 'number',
  string: (value) => typeof value === 'string',
  array: Array.isArray,
  object: isPlainRecord,
};

function constraintsOf(
  node: PlainRecord,
  type: JsonType,
  pointer: string,
  project: ProjectSchema,
): PlainRecord {
  switch (type) {
    case 'string':
      return { type, ...pickPresent(node, textKeywords) };
    case 'integer':
    case 'number': {
      const width = typeof node.format === 'string' && Object.hasOwn(formatWidths, node.format);
      return { type: width ? node.format : type, ...pickPresent(node, numberKeywords) };
    }
    case 'array':
      return arraySchema(node, pointer, project);
    case 'object':
      return objectSchema(node, pointer, project);
    default:
      return { type };
  }
}
