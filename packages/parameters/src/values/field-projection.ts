/*
 * Builds what a group shows for one field: the unit of its values, its constraints and the facts
 * that were merely inferred. The field's own binding leads to its schema node, the manifest's
 * default joins the keywords found there, and a source unit chosen by the group then converts them
 * together. A label without a source unit can change the unit shown, but leaves the numbers as
 * they are.
 */
import { getOwn, resolvePointer, type JsonObject, type PlainRecord } from '@zorlen/core';
import type { ParameterBinding, ParameterGroup, ParameterManifest } from '@zorlen/types';
import { resolveParameterBinding } from '../binding-lookup.ts';
import { rootResource } from '../dialect.ts';
import { pickPresent } from '../json-schema/pick-present.ts';
import {
  resolveEffectiveParameterBinding,
  resolveEffectiveParameterProvenance,
  sourceUnitOf,
} from './effective-binding.ts';
import { convertedConstraints } from './native-values.ts';
import { valueAtPointer } from './pointers.ts';
import { schemaNodeAt } from './schema-node.ts';

/** A field as a group shows it. */
export interface ParameterFieldProjection {
  /** The unit that the field's values are in. */
  readonly nativeUnit: string | undefined;
  /** The constraints by schema keyword, for values in that unit; `default` is the model's own value. */
  readonly constraints: JsonObject;
  /** The facts about the field that nobody declared. */
  readonly inferredFields: readonly InferableFact[];
}

type InferableFact = (typeof inferableFacts)[number];

/**
 * InferableFact takes its names from this tuple, so a fact added here is also allowed in the
 * result.
 */
const inferableFacts = ['unit', 'quantityKind', 'space', 'reference'] as const;

export function projectParameterField(
  manifest: ParameterManifest,
  pointer: string,
  group: ParameterGroup,
): ParameterFieldProjection {
  // The group's choice is left out here because conversion has to start from the producer's unit:
  // with mm here and cm as the source unit, a minimum of 10 becomes 1.
  const own = resolveParameterBinding(manifest, pointer);
  const constraints = constraintsOf(manifest, pointer, own);
  // Without a binding there is no unit to convert from, so the constraints go out as the schema
  // states them.
  if (!own) return { nativeUnit: undefined, constraints, inferredFields: [] };
  const sourceUnit = sourceUnitOf(group, pointer);
  return {
    nativeUnit: resolveEffectiveParameterBinding(manifest, pointer, group)?.unit,
    constraints:
      sourceUnit === undefined || own.unit === undefined
        ? constraints
        : convertedConstraints(own, constraints, own.unit, sourceUnit),
    inferredFields: inferableFacts.filter(
      (fact) =>
        resolveEffectiveParameterProvenance(manifest, pointer, own, fact, group)?.origin ===
        'inferred',
    ),
  };
}

const constraintKeywords = [
  'minimum',
  'exclusiveMinimum',
  'maximum',
  'exclusiveMaximum',
  'multipleOf',
  'minLength',
  'maxLength',
  'pattern',
];

function constraintsOf(
  manifest: ParameterManifest,
  pointer: string,
  binding: ParameterBinding | undefined,
): JsonObject {
  const node = binding
    ? boundNode(manifest, binding.schema)
    : schemaNodeAt(manifest.schema, pointer);
  const value = valueAtPointer(manifest.defaults, pointer);
  const constraints = pickPresent(node ?? {}, constraintKeywords) as JsonObject;
  // A default of null is kept as a value; only undefined leaves the key out.
  return value === undefined ? constraints : { ...constraints, default: value };
}

function boundNode(
  manifest: ParameterManifest,
  { resource, pointer }: ParameterBinding['schema'],
): PlainRecord | undefined {
  const document =
    resource === rootResource ? manifest.schema : getOwn(manifest.resources, resource);
  return resolvePointer(document, pointer) as PlainRecord | undefined;
}
