/*
 * Translates the `type` of a JSON Structure node into draft-07 keywords. A name is looked up among
 * the numeric types first, then among the counterparts, and otherwise stays as it is. A list of
 * plain names becomes a list of types, while a list with a reference in it becomes an `anyOf`
 * whose members take the same way.
 */
import { getOwn, memberAt, type PlainRecord } from '@zorlen/core';
import { numericTypes } from '@zorlen/json-schema';
import { formatWidths } from './numeric-formats.ts';

/** Types that JSON Schema has under another name, with a format or the like. */
const counterparts: Readonly<Record<string, PlainRecord>> = {
  date: { type: 'string', format: 'date' },
  time: { type: 'string', format: 'time' },
  datetime: { type: 'string', format: 'date-time' },
  duration: { type: 'string', format: 'duration' },
  uuid: { type: 'string', format: 'uuid' },
  uri: { type: 'string', format: 'uri-reference' },
  jsonpointer: { type: 'string', format: 'json-pointer' },
  binary: { type: 'string', contentEncoding: 'base64' },
  set: { type: 'array', uniqueItems: true },
  tuple: { type: 'array' },
  map: { type: 'object' },
  choice: { type: 'object' },
  any: {},
};
/**
 * A `decimal` is text in JSON, so readers of draft-07 see a string.
 */
const numericCounterparts = { binary64: 'number', 'safe-integer': 'integer', decimal: 'string' };

/** The draft-07 keywords that say what a `type` of JSON Structure says. */
export function typeKeywordsOf(type: unknown): PlainRecord {
  if (type === undefined) return {};
  if (typeof type === 'string') return namedTypeKeywordsOf(type);
  if (!Array.isArray(type)) return { $ref: memberAt(type, '$ref') };
  if (!type.every((member) => typeof member === 'string')) {
    return { anyOf: type.map(typeKeywordsOf) };
  }
  const [format, ...furtherFormats] = type.filter((name) => Object.hasOwn(formatWidths, name));
  // A schema has room for one format. `int32` beside null keeps its own, while `int32` beside
  // `float` gives `integer` and `number` without any.
  const hasOneFormat = format !== undefined && furtherFormats.length === 0;
  // The set merges names that share a draft-07 type.
  const types = new Set(type.map((name) => namedTypeKeywordsOf(name).type));
  return { type: [...types], ...(hasOneFormat && { format }) };
}

function namedTypeKeywordsOf(name: string): PlainRecord {
  const representation = numericTypes.get(name)?.representation;
  if (!representation) return getOwn(counterparts, name) ?? { type: name };
  const type = numericCounterparts[representation];
  return Object.hasOwn(formatWidths, name) ? { type, format: name } : { type };
}
