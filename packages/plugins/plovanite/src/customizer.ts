/*
 * Turns the customizer parameters that an engine reads from a source into default values and a
 * JSON Schema. `parseCustomizer` checks the engine's JSON, then has `customizerProperty` describe
 * each parameter and files the result under its name or group. Defaults and properties are built
 * side by side and must keep the same nesting.
 */
import { getOwn, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import { z } from 'zod';

const choiceSchema = z.object({
  value: z.union([z.number(), z.string(), z.boolean()]),
  label: z.string(),
});

/**
 * `kind` is any string: one that `valueSchema` doesn't know is no error, and the parameter's type
 * then decides.
 */
const parameterSchema = z.object({
  name: z.string(),
  type: z.enum(['number', 'string', 'bool', 'vector']),
  value: z.json(),
  description: z.string().optional(),
  group: z.string().optional(),
  control: z.object({
    kind: z.string(),
    options: z.array(choiceSchema).optional(),
    length: z.number().optional(),
    maxLength: z.number().optional(),
    min: z.number().optional(),
    max: z.number().optional(),
    step: z.number().optional(),
  }),
});

export const customizerOutputSchema = z.object({ params: z.array(parameterSchema).optional() });

export type CustomizerParameter = z.output<typeof parameterSchema>;

export interface ParsedCustomizer {
  readonly defaultParameters: JsonObject;
  readonly jsonSchema: JsonObject;
}

/** Describes what a source lets people set. Each group becomes an object that holds its parameters. */
export function parseCustomizer(
  source: string,
  parameters: (source: string) => string,
): ParsedCustomizer {
  // Throws on text that isn't JSON or doesn't fit the schema. Without `params`, the result is an
  // empty object schema and no defaults.
  const { params = [] } = customizerOutputSchema.parse(JSON.parse(parameters(source)));
  const properties: Record<string, JsonObject> = {};
  const defaults: Record<string, unknown> = {};
  for (const parameter of params) {
    const { name, group, value } = parameter;
    const property = customizerProperty(parameter);
    if (group === undefined) {
      // Replaces whatever stood under this name before, be it a parameter or a group.
      properties[name] = property;
      defaults[name] = value;
      continue;
    }
    const known = getOwn(properties, group);
    // `valueSchema` never gives the type "object", so that type marks a group. A parameter of the
    // same name gives way to a new group.
    const grouped = known?.['type'] === 'object' ? known : groupProperty(group);
    properties[group] = {
      ...grouped,
      properties: { ...(grouped['properties'] as JsonObject), [name]: property },
    };
    const values = getOwn(defaults, group);
    // A default that isn't a record belongs to such a replaced parameter and is dropped with it:
    // `Lid: 1` becomes `Lid: { gap: 2 }`.
    defaults[group] = { ...(isPlainRecord(values) ? values : {}), [name]: value };
  }
  return {
    defaultParameters: defaults as JsonObject,
    jsonSchema: { type: 'object', properties, additionalProperties: false },
  };
}

function groupProperty(title: string): JsonObject {
  return { type: 'object', title, properties: {}, additionalProperties: false };
}

export function customizerProperty(parameter: CustomizerParameter): JsonObject {
  const { name, value, description } = parameter;
  return {
    title: name,
    default: value,
    ...(description !== undefined && { description }),
    ...valueSchema(parameter),
  };
}

/** The source may set a value that its own comment rules out. OpenSCAD builds it, so it is let in here as well. */
function valueSchema({ type, value, control }: CustomizerParameter): JsonObject {
  const { kind, options = [], length, maxLength, min, max, step } = control;
  if (kind === 'dropdown') {
    // A number behind a number is its upper limit, not the only choice.
    const limit = options.length === 1 ? options[0]!.value : undefined;
    // The range is widened to hold 0 and the value: 4 with limit 10 gives 0 to 10, and -4 gives -4
    // to 10. A limit equal to the value falls through and becomes a choice.
    if (typeof value === 'number' && typeof limit === 'number' && limit !== value) {
      return { type: 'number', minimum: Math.min(0, value), maximum: Math.max(limit, value) };
    }
    const choices = options.map(({ value, label }) => ({
      const: value as JsonValue,
      title: label,
    }));
    // A value that isn't listed is added as a last choice, titled by itself: 3 beside the options
    // 1 and 2 makes three choices.
    const isListed = choices.some((choice) => choice.const === value);
    return {
      type: type === 'number' ? 'number' : 'string',
      oneOf: isListed ? choices : [...choices, { const: value, title: String(value) }],
    };
  }
  switch (type) {
    case 'vector': {
      // Equal bounds fix the number of elements, taken from `length` or else from the value.
      const count = length ?? (Array.isArray(value) ? value.length : 0);
      return { type: 'array', items: { type: 'number' }, minItems: count, maxItems: count };
    }
    case 'bool':
      return { type: 'boolean' };
    case 'string': {
      // "abc" with a limit of 2 gets 3. `false` means no limit, so a limit of 0 is still written.
      const longest = maxLength !== undefined && Math.max(maxLength, String(value).length);
      return { type: 'string', ...(longest !== false && { maxLength: longest }) };
    }
    default: {
      // A slider from 1 to 20 whose value is 30 reaches to 30.
      const own = Number(value);
      return {
        type: 'number',
        ...(min !== undefined && { minimum: Math.min(min, own) }),
        ...(max !== undefined && { maximum: Math.max(max, own) }),
        ...(step !== undefined && { multipleOf: step }),
      };
    }
  }
}
