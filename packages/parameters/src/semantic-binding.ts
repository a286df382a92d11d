/*
 * Checks what a binding declares about a field's quantity and settles which unit applies.
 * `validateSemanticBinding` needs only the binding, whereas `resolveBindingUnit` also weighs the
 * unit and types of the schema. Both rely on `refuse` not returning: the lines after each check
 * take its condition as met.
 */
import { isPlainRecord } from '@zorlen/core';
import { numericTypes } from '@zorlen/json-schema';
import type { ParameterBinding, ParameterBindingDeclaration } from '@zorlen/types';
import { admitUnit, getKindRule, quantityReferences } from '@zorlen/units';
import { refuse } from './admission-error.ts';

const spaces = ['linear', 'point', 'difference'];
const references: readonly unknown[] = Object.values(quantityReferences);

/** Checks what a binding says, apart from its unit, which depends on the schema. */
export function validateSemanticBinding(
  binding: ParameterBindingDeclaration,
  { resource, pointer }: ParameterBinding['schema'],
): void {
  const place = { resource, pointer };
  const { sourceUnitCapability, quantityKind, reference, space } = binding;
  // Blanks alone don't count as text here.
  if (sourceUnitCapability !== undefined && !isFilledText(sourceUnitCapability)) {
    const message = 'sourceUnitCapability must be a non-empty producer capability';
    refuse('INVALID_ANNOTATION', message, place);
  }
  if (quantityKind !== undefined && !getKindRule(quantityKind)) {
    const message = 'quantityKind is not in the reviewed exact QUDT table';
    refuse('INVALID_ANNOTATION', message, { ...place, actual: quantityKind });
  }
  if (reference !== undefined && !references.includes(reference)) {
    const message = 'reference is not in the supported reference profile';
    refuse('INVALID_ANNOTATION', message, { ...place, actual: reference });
  }
  if (space !== undefined && !spaces.includes(space)) {
    const message = 'space must be linear, point or difference';
    refuse('INVALID_ANNOTATION', message, { ...place, actual: space });
  }
  // Both sides must agree. A point with a reference passes, as does a linear space without one; a
  // reference with no space at all is refused.
  if ((space === 'point') !== (reference !== undefined)) {
    const message = 'point space requires a supported reference and other spaces forbid one';
    refuse('METADATA_CONFLICT', message, place);
  }
}

function isFilledText(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '';
}

/** The unit that is in force for a field, from its binding and from its schema node. */
export function resolveBindingUnit(
  binding: ParameterBindingDeclaration,
  schemaUnit: { readonly code?: string | undefined },
  context: ParameterBinding['schema'] & { readonly types: readonly unknown[] },
): string | undefined {
  const place = { resource: context.resource, pointer: context.pointer };
  const { unit, provenance } = binding;
  // Asks whether the member is there, so a `unit` that is present but undefined still counts as
  // provenance.
  const hasUnitProvenance = isPlainRecord(provenance) && Object.hasOwn(provenance, 'unit');
  if (unit === undefined) {
    // Without a word from the binding the schema decides, and the result is undefined if it has no
    // unit either.
    if (!hasUnitProvenance) return schemaUnit.code;
    refuse('INVALID_ANNOTATION', 'unit provenance requires a binding unit', place);
  }
  if (typeof unit !== 'string') {
    refuse('INVALID_ANNOTATION', 'binding unit must be a UCUM string', place);
  }
  // Null is set aside, so a nullable number counts as numeric.
  const types = context.types.filter((type) => type !== 'null');
  // Has to come before the numeric check, because `every` is true for an empty list and would let
  // a unit through for a field that is only null.
  if (types.length === 0) return undefined;

  const admission = admitUnit(unit);
  if (admission.status !== 'success') {
    refuse('INVALID_ANNOTATION', admission.diagnostic.message, { ...place, actual: unit });
  }
  if (!types.every(isNumericType)) {
    const message = 'binding units require a numeric or nullable numeric type';
    refuse('INVALID_ANNOTATION', message, place);
  }
  if (schemaUnit.code === undefined) return unit;
  // Codes are compared as text, without conversion: "cm" in the binding against "mm" in the schema
  // is a conflict, though both are lengths.
  if (schemaUnit.code !== unit) {
    const message = 'binding unit conflicts with the producer schema unit';
    refuse('METADATA_CONFLICT', message, { ...place, expected: schemaUnit.code, actual: unit });
  }
  // The binding may repeat the schema's unit, but not say where it came from.
  if (hasUnitProvenance) {
    const message = 'binding provenance cannot relabel a producer schema unit';
    refuse('METADATA_CONFLICT', message, place);
  }
  return unit;
}

export function isNumericType(type: unknown): boolean {
  return typeof type === 'string' && numericTypes.has(type);
}
