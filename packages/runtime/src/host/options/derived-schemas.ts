/*
 * Derives JSON Schemas with their defaults from Zod schemas, and builds a similar form of switches
 * for content. Derived results are kept per schema object, so repeated offers cost one lookup.
 */
import type { JsonObject } from '@zorlen/core';
import { z } from 'zod';
import type { SchemaWithDefaults } from '../../contracts/capabilities.ts';
import {
  contentDefault,
  type ContentOperation,
  type RuntimeContentDeclaration,
  type RuntimeContentKey,
} from '../../contracts/content/content-request.ts';
import { inputDefaults } from './option-schemas.ts';

/**
 * Weak keys let a result go together with its schema. Callers share the stored object and must not
 * change it.
 */
const derived = new WeakMap<z.ZodType, SchemaWithDefaults>();

/** What a caller may send, as clients read it. Kept for each schema, since every evaluation tells it. */
export function deriveJsonSchema(optionsSchema: z.ZodType, label: string): SchemaWithDefaults {
  const known = derived.get(optionsSchema);
  if (known) return known;
  const schema = exportInputSchema(optionsSchema, label);
  const defaults = inputDefaults(schema);
  // Defaults are told only if they suffice as options by themselves. One required field without a
  // default makes the check fail, and then none are told.
  const isComplete = optionsSchema.safeParse(defaults).success;
  const result = { schema, defaults: isComplete ? defaults : {} };
  derived.set(optionsSchema, result);
  return result;
}

function exportInputSchema(optionsSchema: z.ZodType, label: string): JsonObject {
  try {
    // On the input side a field with a default isn't required, which is what a sender needs to
    // know.
    const { $schema: _, ...schema } = z.toJSONSchema(optionsSchema, {
      target: 'draft-07',
      io: 'input',
    });
    return schema as JsonObject;
  } catch (error) {
    throw new Error(`Failed to derive JSON Schema for ${label}.`, { cause: error });
  }
}

/** The content that a route can carry, for a form beside its options. */
export function buildContentCapability(
  operation: ContentOperation,
  keys: RuntimeContentDeclaration,
): SchemaWithDefaults | undefined {
  // Lets the caller leave the content out altogether instead of showing an empty form.
  if (keys.length === 0) return undefined;
  const properties = keys.map((key) => [key, { type: 'boolean', description: describe(key) }]);
  return {
    schema: {
      type: 'object',
      additionalProperties: false,
      properties: Object.fromEntries(properties),
    },
    defaults: Object.fromEntries(keys.map((key) => [key, contentDefault(operation)])),
  };
}

function describe(key: RuntimeContentKey): string {
  // Every key but includeEdges gets the second text, so a further key needs its own branch.
  return key === 'includeEdges'
    ? 'Include auxiliary visible edge overlays.'
    : 'Include Qiv topology metadata.';
}
