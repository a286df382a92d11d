/*
 * Joins the units written in a declaration's schema with its declared bindings into one table of
 * facts per field, and records who asserted them. Fields are collected and sorted first, then each
 * one has its units read, its binding built and its claims written. Faulty declared facts are
 * refused, whereas schemas that disagree on a unit just give a diagnostic. The tables are new on
 * every call, and nothing is kept between calls.
 */
import { escapeSegment, getOwn } from '@zorlen/core';
import { numericTypes, typesOf } from '@zorlen/json-schema';
import type {
  NumericRepresentation,
  ParameterBinding,
  ParameterBindingDeclaration,
  ParameterDeclaration,
  ParameterDiagnostic,
  ParameterManifest,
  ParameterProvenance,
  ParameterSource,
} from '@zorlen/types';
import { refuse } from './admission-error.ts';
import {
  parameterFieldAt,
  parameterFields,
  type ParameterField,
  type SchemaPlace,
} from './parameter-fields.ts';
import { assertProvenanceRecord } from './provenance.ts';
import { resolveBindingUnit, validateSemanticBinding } from './semantic-binding.ts';
import { validateUnit } from './unit-annotations.ts';

export type DerivedTables = Pick<ParameterManifest, 'bindings' | 'provenance' | 'diagnostics'>;

/**
 * What a declaration's schema and its bindings say together about the numeric fields. A manifest's
 * revision digests these tables, so nothing in them may depend on the order of the declaration's members.
 */
export function deriveTables(
  declaration: ParameterDeclaration,
  source: ParameterSource,
): DerivedTables {
  const bindings: Record<string, ParameterBinding> = {};
  const provenance: Record<string, ParameterProvenance> = {};
  const diagnostics: ParameterDiagnostic[] = [];
  for (const field of fieldsInTableOrder(declaration)) {
    const declared = getOwn(declaration.bindings ?? {}, field.pointer);
    const units = unitsOf(field);
    const binding = bindingOf(field, units, declared, source);
    if (binding) bindings[field.pointer] = binding;
    // Unit claims are keyed by schema place, not by field. Two fields that share a definition
    // write the same key with an equal claim, so overwriting loses nothing.
    Object.assign(
      provenance,
      unitClaims(units, source),
      declared && binding ? bindingClaims(field, declared, binding, source) : {},
    );
    // Codes are compared, not places: two alternatives in mm make one code and no diagnostic,
    // while mm beside cm makes two.
    if (new Set(units.map(({ code }) => code)).size > 1) diagnostics.push(unitsDisagree(field));
  }
  return { bindings, provenance, diagnostics };
}

/** All fields that may have a binding, in an order that the declaration's own doesn't influence. */
function fieldsInTableOrder(declaration: ParameterDeclaration): ParameterField[] {
  // Keyed by pointer, so a field that is both listed by the schema and named by a binding appears
  // once.
  const fields = new Map<string, ParameterField>();
  for (const field of parameterFields(declaration)) fields.set(field.pointer, field);
  for (const pointer of Object.keys(declaration.bindings ?? {})) {
    // Single items of an array, and the depths of recursive types, are known only when they are named.
    if (fields.has(pointer)) continue;
    const field = parameterFieldAt(declaration, pointer);
    if (!field) {
      const message = 'binding names no field of the parameter schema';
      return refuse('INVALID_REFERENCE', message, { instancePointer: pointer });
    }
    fields.set(pointer, field);
  }
  // Pointers are unique here, so ties need no answer. Comparing with `<` goes by code units, which
  // keeps the order, and with it the digest, independent of any locale.
  return [...fields.values()].toSorted((one, other) =>
    orderOf(one.pointer) < orderOf(other.pointer) ? -1 : 1,
  );
}

/** Of several templates that match an item, the first governs it: "*" comes after names and indices. */
function orderOf(pointer: string): string {
  return pointer.replaceAll(/\/\*(?=\/|$)/g, '/\uFFFF');
}

/**
 * A unit found at one schema place of a field. `derived` ends up as the origin in the unit's
 * provenance.
 */
interface UnitOfPlace {
  readonly place: SchemaPlace;
  readonly code: string;
  readonly derived: boolean;
}

function unitsOf({ places }: ParameterField): UnitOfPlace[] {
  return places.flatMap((place) => {
    const { code, derived } = validateUnit(place.node, place.resource, place.pointer);
    // `flatMap` drops the empty array and takes the object as a single entry, so places without a
    // unit vanish.
    return code === undefined ? [] : { place, code, derived };
  });
}

/** The facts in force for a field, or nothing when it isn't numeric and nothing was declared for it. */
function bindingOf(
  field: ParameterField,
  units: readonly UnitOfPlace[],
  declared: ParameterBindingDeclaration | undefined,
  source: ParameterSource,
): ParameterBinding | undefined {
  // Null is left out, so a nullable double, typed "double" and "null", still counts as a plain
  // double.
  const types = field.places.flatMap(({ node }) => typesOf(node)).filter(isNonNullTypeName);
  const representation = representationOf(types);
  // A declared binding goes on even when the types give no single representation, so that its
  // facts are still checked.
  if (!declared && !representation) return undefined;
  const { resource, pointer } = governingPlace(field);
  const context = { resource, pointer, types };
  const codes = new Set(units.map(({ code }) => code));
  // The schema has a unit to offer only when its places agree. With mm and cm the code is
  // undefined, and picking the first would depend on the order of the alternatives.
  const schemaUnit = { code: codes.size === 1 ? units[0]?.code : undefined };
  // The declared facts are checked before any of them is copied into the binding.
  if (declared) checkDeclaredFacts(declared, context);
  const { quantityKind, space, reference, sourceUnitCapability } = declared ?? {};
  const members: { [Member in keyof ParameterBinding]: ParameterBinding[Member] | undefined } = {
    unit: declared ? resolveBindingUnit(declared, schemaUnit, context) : schemaUnit.code,
    quantityKind,
    space,
    reference,
    sourceUnitCapability,
    representation,
    schema: { resource, pointer },
    parameter: { value: `${source.id}:${field.pointer}`, stability: 'stable' },
  };
  // A fact that nobody gave gets no key at all, rather than a key that holds undefined.
  const present = Object.entries(members).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as unknown as ParameterBinding;
}

function isNonNullTypeName(type: unknown): type is string {
  return typeof type === 'string' && type !== 'null';
}

/** How the numbers of these types are carried, or nothing when there is no one answer. */
function representationOf(types: readonly string[]): NumericRepresentation | undefined {
  // A type that isn't numeric adds undefined to the set, and this is what rules out a mix such as
  // double and string below.
  const found = new Set(types.map((type) => numericTypes.get(type)?.representation));
  // A lone undefined also comes out here, which is right for a field with no numeric type.
  if (found.size === 1) return [...found][0];
  // Different number types meet in binary64, except that a decimal among them leaves no common
  // answer. With no types at all the set is empty, and the result is undefined too.
  const areAllNumbers = found.size > 1 && !found.has(undefined) && !found.has('decimal');
  return areAllNumbers ? 'binary64' : undefined;
}

/** The node that says what a field's values are, rather than the one that refers to it. */
function governingPlace({ places }: ParameterField): SchemaPlace {
  // A type that is a `$ref` object isn't a type name, so the search passes over it to a place with
  // a named type. If there is none, the first place stands in, which requires that a field has at
  // least one.
  const typed = places.find(({ node }) => typesOf(node).some(isNonNullTypeName));
  return typed ?? places[0]!;
}

function checkDeclaredFacts(
  declared: ParameterBindingDeclaration,
  place: ParameterBinding['schema'],
): void {
  validateSemanticBinding(declared, place);
  for (const record of Object.values(declared.provenance ?? {})) {
    assertProvenanceRecord(record, place.pointer);
  }
}

type Claims = Record<string, ParameterProvenance>;

function unitClaims(units: readonly UnitOfPlace[], source: ParameterSource): Claims {
  // The key ends in `ucumUnit` whichever keyword the unit came from, for example
  // "<resource>#/properties/a/ucumUnit".
  return Object.fromEntries(
    units.map(({ place: { resource, pointer }, derived }) => [
      `${resource}#${pointer}/ucumUnit`,
      assertedBy(source, derived ? 'derived' : 'declared'),
    ]),
  );
}

/**
 * The facts that a declared binding can assert. The representation, schema place and parameter id
 * are worked out here, so they get no claim.
 */
const claimedFacts = [
  'unit',
  'quantityKind',
  'space',
  'reference',
  'sourceUnitCapability',
] as const;

function bindingClaims(
  { pointer }: ParameterField,
  declared: ParameterBindingDeclaration,
  binding: ParameterBinding,
  source: ParameterSource,
): Claims {
  const { schema } = binding;
  // The field's pointer is escaped to fit into one segment, and it keeps the claims apart when
  // several fields share a schema place.
  const prefix = `${schema.resource}#${schema.pointer}/@binding/${escapeSegment(pointer)}`;
  // A fact needs to be both declared and in force, so no claim speaks for something that the
  // binding lacks.
  const facts = claimedFacts.filter(
    (fact) => declared[fact] !== undefined && binding[fact] !== undefined,
  );
  // Provenance that the declaration gives for a fact wins; otherwise the source itself is named as
  // the one who declared it.
  return Object.fromEntries(
    facts.map((fact) => [
      `${prefix}/@${fact}`,
      getOwn(declared.provenance ?? {}, fact) ?? assertedBy(source, 'declared'),
    ]),
  );
}

function assertedBy(
  source: ParameterSource,
  origin: ParameterProvenance['origin'],
): ParameterProvenance {
  return { origin, producer: source.id, sourceRevision: source.revision };
}

/**
 * `pointer` leads to the governing schema node and `instancePointer` to the field in the values,
 * since one node can serve several fields.
 */
function unitsDisagree(field: ParameterField): ParameterDiagnostic {
  const { resource, pointer } = governingPlace(field);
  return {
    code: 'METADATA_CONFLICT',
    message: 'alternative schemas of this field declare different units, so it has none of them',
    resource,
    pointer,
    instancePointer: field.pointer,
  };
}
