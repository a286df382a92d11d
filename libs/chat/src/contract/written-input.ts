import {
  isJsonObject,
  isPlainRecord,
  isWireJson,
  setOwn,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import { z } from 'zod';

type Schema = JsonObject;

/**
 * Reads the input that a model wrote for a tool as the model meant it. Some write lists and records as their text, and
 * some fill in whatever they have no value for, with null, "", 0 or []. What the schema takes stays as it is, and what
 * can't be understood is left for the check of the tool.
 */
export function readWrittenInput(schema: Schema, input: JsonValue): JsonValue {
  if (accepts(schema, input)) return input;
  const value = fromText(schema, input);
  const alternatives = alternativesOf(schema);
  if (alternatives.length > 0) {
    const readings = alternatives.map((one) => readWrittenInput(one, value));
    return readings.find((reading) => accepts(schema, reading)) ?? withoutNulls(value);
  }
  if (Array.isArray(value)) return readItems(schema, value);
  if (schema['type'] === 'array' && value !== null) return readItems(schema, [value]);
  return isJsonObject(value) ? readMembers(schema, value) : value;
}

function readItems({ items, prefixItems }: Schema, values: readonly JsonValue[]): JsonValue {
  const schemaAt = (index: number) => listOf(prefixItems)?.[index] ?? items;
  return values.flatMap((value, index) => {
    const schema = schemaAt(index);
    if (!isPlainRecord(schema)) return [value];
    const item = readWrittenInput(schema as Schema, value);
    // The loop would make a word or a number of it.
    return item === null && !accepts(schema as Schema, item) ? [] : [item];
  });
}

function readMembers(schema: Schema, members: JsonObject): JsonValue {
  const { properties = {}, required, additionalProperties } = schema;
  const isOptional = (key: string) => !listOf(required)?.includes(key);
  const read: Record<string, JsonValue> = {};
  for (const [key, value] of Object.entries(members)) {
    const known = Object.hasOwn(properties as object, key);
    const member = known ? (properties as Record<string, Schema>)[key]! : additionalProperties;
    const reading = isPlainRecord(member) ? readWrittenInput(member as Schema, value) : value;
    const isRefused = isPlainRecord(member) && !accepts(member as Schema, reading);
    const isLeftOut = reading === null || (isOptional(key) && isBlank(reading));
    if (!isRefused || !isLeftOut) setOwn(read, key, reading);
  }
  return read;
}

/** Whether nothing is said with the value. */
function isBlank(value: JsonValue): boolean {
  if (typeof value === 'object' && value !== null) return Object.values(value).every(isBlank);
  return value === null || value === '' || value === 0;
}

/** The list or record that a text holds, where the schema wants one. */
function fromText(schema: Schema, value: JsonValue): JsonValue {
  if (typeof value !== 'string' || !/^\s*[[{]/.test(value)) return value;
  const held = readJson(value) ?? readJson(fromPython(value));
  if (!isWireJson(held)) return value; // nested too deep, it would overflow the stack of its readers
  return typesOf(schema).has(Array.isArray(held) ? 'array' : 'object') ? held : value;
}

function readJson(text: string): JsonValue | undefined {
  try {
    return JSON.parse(text) as JsonValue;
  } catch {
    return undefined;
  }
}

const pythonWords: Readonly<Record<string, string>> = {
  None: 'null',
  True: 'true',
  False: 'false',
};

/** What JSON writes in another way between its quotes. */
const quotedParts: Readonly<Record<string, string>> = {
  '"': String.raw`\"`,
  [String.raw`\'`]: "'",
};

/**
 * Models have learned to write such texts in Python, too, with quotes and words of its own. An expression for all that
 * stands between two quotes would overflow the stack at long texts, and take minutes where quotes never close.
 */
function fromPython(text: string): string {
  let openQuote: string | undefined;
  return text.replaceAll(/\\.|["']|None|True|False/gs, (part) => {
    if (part === openQuote) openQuote = undefined;
    else if (openQuote !== undefined) return quotedParts[part] ?? part;
    else if (part === '"' || part === "'") openQuote = part;
    else return pythonWords[part] ?? part;
    return '"';
  });
}

function typesOf(schema: Schema): ReadonlySet<unknown> {
  const types = alternativesOf(schema).flatMap((one) => [...typesOf(one)]);
  return new Set([schema['type'], ...types].flat());
}

function alternativesOf({ anyOf, oneOf }: Schema): readonly Schema[] {
  return (listOf(anyOf) ?? listOf(oneOf) ?? []) as readonly Schema[];
}

function withoutNulls(value: JsonValue): JsonValue {
  if (Array.isArray(value)) {
    return value.flatMap((item: JsonValue) => (item === null ? [] : [withoutNulls(item)]));
  }
  if (!isJsonObject(value)) return value;
  const said = Object.entries(value).filter(([, member]) => member !== null);
  return Object.fromEntries(said.map(([key, member]) => [key, withoutNulls(member)]));
}

const checks = new WeakMap<Schema, z.ZodType>();

function accepts(schema: Schema, value: JsonValue): boolean {
  const check = checks.getOrInsertComputed(schema, () => z.fromJSONSchema(schema as never));
  return check.safeParse(value).success;
}

const listOf = (value: unknown) =>
  Array.isArray(value) ? (value as readonly unknown[]) : undefined;
