import { isEqual, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import {
  createKernelParameterDeclaration,
  declareDefaultParameters,
  extractDefaultParameters,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import type { ParameterDeclaration } from '@zorlen/types';
import { z } from 'zod';

const identity = { id: 'urn:zorlen:jscad:parameters', name: 'JscadParameters' };

/** Models define their parameters in a function, or only export default values. */
export async function declareParameters(exports: ModelExports): Promise<ParameterDeclaration> {
  const { getParameterDefinitions: define } = exports;
  if (typeof define !== 'function') {
    return declareDefaultParameters(extractDefaultParameters(exports), identity);
  }
  const { success, data } = z
    .array(z.preprocess(readSpelling, parameterDefinition))
    .safeParse(define() ?? []);
  if (!success) {
    throw new TypeError('JSCAD getParameterDefinitions() must return valid parameter definitions.');
  }
  const properties = Object.fromEntries(
    data
      .filter(({ type }) => type !== 'group')
      .map((definition) => [definition.name, schemaOf(definition)]),
  );
  const defaults = Object.fromEntries(
    Object.entries(properties).map(([name, schema]) => [name, schema.default]),
  );
  const required = Object.keys(properties).toSorted();
  return createKernelParameterDeclaration(
    defaults,
    { type: 'object', properties, required, additionalProperties: false },
    identity,
  );
}

/** The other types of the library's user guide. */
const typesBySpelling: ReadonlyMap<unknown, string> = new Map([
  ['radio', 'choice'],
  ...['color', 'date', 'email', 'password', 'url'].map((type) => [type, 'text'] as const),
]);

/** Gives one name to what the library calls by several. */
function readSpelling(definition: unknown): unknown {
  if (!isPlainRecord(definition)) return definition;
  const { default: initial = definition['initial'], type, ...others } = definition;
  const plain = { ...others, type, ...(initial !== undefined && { initial }) };
  const knownType = typesBySpelling.get(type);
  if (!knownType) return plain;
  // The limits of a date are texts.
  return { ...plain, type: knownType, min: undefined, max: undefined };
}

const parameterDefinition = z.looseObject({
  name: z.string(),
  /** A group is a heading. Manifests have only objects for such, but `main` takes all values side by side. */
  type: z
    .enum(['int', 'float', 'number', 'text', 'choice', 'checkbox', 'slider', 'group'])
    .optional(),
  caption: z.string().optional(),
  min: z.number().optional(),
  max: z.number().optional(),
  step: z.number().optional(),
  values: z.array(z.json()).optional(),
  captions: z.array(z.string()).optional(),
  checked: z.boolean().optional(),
  initial: z.json().optional(),
});

type ParameterDefinition = z.output<typeof parameterDefinition>;
type ParameterSchema = JsonObject & { readonly default: JsonValue };

function schemaOf(definition: ParameterDefinition): ParameterSchema {
  const { caption } = definition;
  return { ...valueSchemaOf(definition), ...(caption !== undefined && { title: caption }) };
}

/**
 * A slider's step counts from its minimum, for which schemas have no word: an example shows decimals. The library
 * builds models with initial values that their own limits or choices rule out, so these are widened.
 */
function valueSchemaOf({
  type,
  initial,
  min,
  max,
  step,
  values = [],
  captions = [],
  checked,
}: ParameterDefinition): ParameterSchema {
  switch (type) {
    case 'int':
    case 'float':
    case 'number':
    case 'slider': {
      const value = numberIn(initial, type) ?? min ?? Math.min(0, max ?? 0);
      const own = typeof value === 'number' ? [value] : [];
      const finest = step ?? (type === 'float' ? 0.1 : 1);
      return {
        type: type === 'int' ? 'integer' : 'number',
        default: value,
        ...(min !== undefined && { minimum: Math.min(min, ...own) }),
        ...(max !== undefined && { maximum: Math.max(max, ...own) }),
        ...(min !== undefined && !Number.isInteger(finest) && { examples: [min + finest] }),
      };
    }
    case 'checkbox':
      return { type: 'boolean', default: Boolean(initial ?? checked) };
    case 'text':
      return { type: 'string', default: String(initial ?? '') };
    case 'choice': {
      const value =
        values.find((value) => value === initial) ??
        values[captions.indexOf(String(initial))] ??
        values.find((value) => String(value) === initial) ??
        initial ??
        values[0] ??
        null;
      return {
        oneOf: [...values, value]
          .map((value, index) => ({ const: value, title: captions[index] ?? String(value) }))
          // A value that fits two alternatives would be refused.
          .filter(
            (choice, index, all) =>
              index === all.findIndex((other) => isEqual(other.const, choice.const)),
          ),
        default: value,
      };
    }
    default:
      // The initial value tells the type of parameters without one.
      return { type: typeof (initial ?? ''), default: initial ?? '' };
  }
}

/** Many models write numbers as texts, which the library reads. */
function numberIn(initial: JsonValue | undefined, type: string): JsonValue | undefined {
  const number = typeof initial === 'string' ? Number.parseFloat(initial) : initial;
  if (typeof number !== 'number' || !Number.isFinite(number)) return initial;
  return type === 'int' ? Math.trunc(number) : number;
}
