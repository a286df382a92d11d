// What a model writes goes through the loop's check, which bends values until they fit. None may arrive as another.

import { validateToolArguments } from '@earendil-works/pi-ai';
import { agentToolNamed, getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { isJsonObject, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createAgentTools } from './loop-tools.ts';

type Random = (end: number) => number;
/**
 * Every member has the type `never`, which fits wherever a keyword is used, so reading one needs
 * few casts.
 */
type Schema = JsonObject & { readonly [key: string]: never };

const INPUTS = 40; // of each tool and seed

const definitions = getProviderFacingToolInputSchemas({ testingEnabled: true });
/**
 * Only the preparing and checking of arguments is tried here, so the registry is a stub that no
 * test calls.
 */
const tools = createAgentTools({
  definitions: definitions.map(({ toolName: name, schema: inputSchema, ...tool }) => {
    return { name, inputSchema, ...tool, isUsable: true };
  }),
  registry: { invoke: async () => ({ content: null, isError: false }) },
  runId: 'run',
});

/** What the tool would get. Nothing when the loop refuses the call. */
function arrives(name: string, input: JsonValue): JsonValue | undefined {
  const tool = tools.find((one) => one.name === name)!;
  try {
    // Works on a copy, as the callers compare the result with what they sent, and a change in
    // place would hide itself.
    const prepared = tool.prepareArguments!(structuredClone(input));
    const call = { type: 'toolCall', id: 'id', name, arguments: prepared as never } as const;
    return validateToolArguments(tool, call) as JsonValue;
  } catch {
    return undefined;
  }
}

const pick = <Item>(random: Random, items: readonly Item[]): Item => items[random(items.length)]!;

/** Texts that other readers take for something else. */
const texts = ['null', 'true', '0', '[1]', '{"a":1}', '["a","b"]', ' a ', 'parts/a.kcl', 'ä\n'];

function anything(random: Random, depth = 0): JsonValue {
  // Kinds 5 and 6 hold further values and are drawn down to depth 2 only. At depth 3 just the five
  // plain kinds are left, so the nesting ends.
  const kind = random(depth > 2 ? 5 : 7);
  const length = kind < 5 ? 0 : random(3);
  const few = Array.from({ length }, () => anything(random, depth + 1));
  if (kind === 5) return few;
  if (kind === 6) return Object.fromEntries(few.map((value, index) => [`k${index}`, value]));
  // All five candidates are made and `kind` picks one. Fractions are eighths, such as 89 / 8 =
  // 11.125, which a double holds exactly.
  return [null, random(2) === 0, random(9) - 4, random(90) / 8, pick(random, texts)][kind]!;
}

/** A value that the schema takes, in most cases. */
function valueFor(schema: Schema, random: Random): JsonValue {
  const alternatives = (schema['anyOf'] ?? schema['oneOf']) as readonly Schema[] | undefined;
  if (alternatives) return valueFor(pick(random, alternatives), random);
  if (schema['enum']) return pick(random, schema['enum'] as readonly JsonValue[]);
  if ('const' in schema) return schema['const'];
  const { minimum = -5, minItems = 0, maxItems = 3 } = schema as Record<string, number>;
  switch (Array.isArray(schema['type']) ? pick(random, schema['type']) : schema['type']) {
    case 'null':
      return null;
    case 'boolean':
      return random(2) === 0;
    case 'integer':
      // Stays at 0 or above even without a minimum: the default of -5 gives 0 to 9, a minimum of 3
      // gives 3 to 12. A maximum isn't looked at here; `validInputs` drops what the tool finds too
      // large.
      return Math.max(minimum, 0) + random(10);
    case 'number':
      return minimum + random(40) / 8;
    case 'string':
      return schema['pattern'] && random(2) === 0
        ? `sha256:${'0a'.repeat(32)}`
        : pick(random, texts);
    case 'array': {
      // At most three items more than the minimum. Without limits that is `random(4)`, so 0 to 3;
      // a minimum of 1 and a maximum of 2 give 1 + `random(2)`, so 1 or 2.
      const length = minItems + random(Math.min(maxItems, minItems + 3) - minItems + 1);
      const { prefixItems = [], items } = schema as Record<string, never[]>;
      return Array.from({ length }, (_, at) =>
        valueFor((prefixItems[at] ?? items) as never, random),
      );
    }
    case 'object': {
      const { properties = {}, required = [], additionalProperties } = schema as JsonObject;
      const members = Object.entries(properties as Record<string, Schema>)
        .filter(([key]) => (required as string[]).includes(key) || random(2) === 0)
        .map(([key, member]) => [key, valueFor(member, random)]);
      // Extra members are made only where a schema describes them; a plain `true` or `false` gives
      // none.
      const others = isPlainRecord(additionalProperties) ? random(3) : 0;
      const free = Array.from({ length: others }, (_, index) => [
        `other${index}`,
        valueFor(additionalProperties as Schema, random),
      ]);
      return Object.fromEntries([...members, ...free]) as JsonValue;
    }
    default:
      return anything(random);
  }
}

/** Random inputs that the tools themselves take. */
function* validInputs(seed: number) {
  const random = createRandom(seed * 104_729);
  for (const { toolName, takenInput } of definitions) {
    const { path, input } = agentToolNamed(toolName)!;
    for (let count = 0; count < INPUTS; count += 1) {
      const sent = valueFor(takenInput as Schema, random) as Record<string, JsonValue>;
      // Paths are brought into the project's form, which is tried elsewhere.
      if (path !== undefined && path in sent) sent[path] = 'parts/a.kcl';
      // `valueFor` overlooks some limits, so the tool's own parser has the last word on what
      // counts as valid.
      if (input.safeParse(sent).success) yield { toolName, takenInput, sent };
    }
  }
}

test.each(trialSeeds(1, 2, 3))('valid inputs arrive as they were sent (%i)', (seed) => {
  let count = 0;
  for (const { toolName, sent } of validInputs(seed)) {
    // A refused call fails here as well, since `arrives` then gives undefined.
    expect({ toolName, got: arrives(toolName, sent) }).toEqual({ toolName, got: sent });
    count += 1;
  }
  // Keeps the test from passing when hardly an input was valid: with ten tools, more than 200 of
  // the 400 tries must count.
  expect(count).toBeGreaterThan((definitions.length * INPUTS) / 2);
});

/**
 * A schema with at most a description takes null too, so a null there has nothing to turn into.
 */
const isFree = (schema: Schema) => Object.keys(schema).every((key) => key === 'description');

/** The members that have to have a value other than null, each with the record that it stands in. */
function requiredPlaces(schema: Schema, value: JsonValue, path: string[] = []): string[][] {
  if (!isJsonObject(value)) {
    const { items } = schema as JsonObject;
    if (!Array.isArray(value) || !isPlainRecord(items)) return [];
    return value.flatMap((item: JsonValue, index) =>
      requiredPlaces(items as Schema, item, [...path, String(index)]),
    );
  }
  const { properties = {}, required = [] } = schema as JsonObject;
  return Object.entries(properties as Record<string, Schema>).flatMap(([key, member]) => {
    if (!(key in value)) return [];
    const isRequired = (required as string[]).includes(key) && !isFree(member);
    const place = [...path, key];
    // An optional member isn't listed itself, but its inside is searched: a required `a` in the
    // first item of an optional list `b` gives the path `b`, `0`, `a`.
    return [...(isRequired ? [place] : []), ...requiredPlaces(member, value[key]!, place)];
  });
}

const valueAt = (value: unknown, path: readonly string[]): unknown =>
  path.reduce((inner, key) => (inner as Record<string, unknown> | undefined)?.[key], value);

test.each(trialSeeds(1, 2, 3))('null never becomes a value (%i)', (seed) => {
  let count = 0;
  for (const { toolName, takenInput, sent } of validInputs(seed)) {
    for (const path of requiredPlaces(takenInput as Schema, sent)) {
      const input = structuredClone(sent);
      const record = valueAt(input, path.slice(0, -1)) as Record<string, JsonValue>;
      record[path.at(-1)!] = null;
      const got = arrives(toolName, input);
      // The expected object has no `got`, which `toEqual` treats like undefined. So the call has
      // to be refused or the member be gone; a null that became an empty text, 0 or false fails.
      expect({ toolName, path, got: valueAt(got, path) }).toEqual({ toolName, path });
      count += 1;
    }
  }
  expect(count).toBeGreaterThan(INPUTS);
});
