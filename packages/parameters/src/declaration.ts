/*
 * Turns an unknown value into a declaration that the rest of the package can rely on, or refuses
 * it. The value is copied within limits, its outer shape is checked, and then claims, units,
 * bindings, schemas and defaults are judged in turn. The shape check has to come before the steps
 * that read members, and the defaults come last because their check needs the derived bindings.
 */
import { cloneBoundedJson, deepFreeze, isPlainRecord } from '@zorlen/core';
import type { ParameterDeclaration, ParameterSource } from '@zorlen/types';
import { refuse } from './admission-error.ts';
import { deriveTables } from './derived-tables.ts';
import { manifestProfile, parameterLimits, rootResource } from './dialect.ts';
import { refuseAuthoredClaims, validateSchema } from './schema-documents.ts';
import { prepareValueCheck, refuseFaults } from './value-check.ts';

/** A stand-in for the producer, whom bindings are checked without. */
const admissionSource: ParameterSource = {
  id: 'parameter-admission',
  version: manifestProfile,
  revision: 'admission',
  capability: 'json-structure',
};

/** Checks everything about a declaration and gives a frozen copy, or throws a `ParameterAdmissionError`. */
export function admitParameterDeclaration(value: unknown): ParameterDeclaration {
  // Working on a copy keeps the final freeze away from the caller's own object.
  const declaration: unknown = cloneBoundedJson(value, parameterLimits);
  assertDeclarationShape(declaration);
  const { schema, resources = {}, defaults } = declaration;
  refuseAuthoredClaims(schema, rootResource);
  for (const [uri, document] of Object.entries(resources)) refuseAuthoredClaims(document, uri);
  // Deriving the tables also refuses bad units and bindings that name no field. Of the result, the
  // value check needs just the bindings.
  const { bindings } = deriveTables(declaration, admissionSource);
  for (const [uri, document] of Object.entries(resources)) validateSchema(document, resources, uri);
  validateSchema(schema, resources, rootResource);
  refuseFaults(prepareValueCheck(declaration, bindings)(defaults));
  return deepFreeze(declaration);
}

const declarationMembers = ['schema', 'resources', 'defaults', 'bindings'];

function assertDeclarationShape(value: unknown): asserts value is ParameterDeclaration {
  // A null default gets past this point, since only an absent one is refused; the value check
  // judges it later.
  if (!isPlainRecord(value) || !isPlainRecord(value.schema) || value.defaults === undefined) {
    return refuse('INVALID_SCHEMA', 'parameter declaration requires an object schema and defaults');
  }
  // A misspelt member such as `binding` is refused by name instead of being silently ignored.
  const foreign = Object.keys(value).find((member) => !declarationMembers.includes(member));
  if (foreign !== undefined) {
    refuse('INVALID_SCHEMA', `parameter declaration has no member ${foreign}`);
  }
  const { resources = {}, bindings = {} } = value;
  if (!isPlainRecord(resources)) {
    return refuse('INVALID_SCHEMA', 'parameter resources must be an object');
  }
  for (const [resource, document] of Object.entries(resources)) {
    // Parsing without a base URL demands an absolute URI: "urn:zorlen:test:holes" passes and
    // "holes" doesn't.
    if (URL.canParse(resource) && isPlainRecord(document)) continue;
    const message = 'resource requires an absolute URI and object schema';
    refuse('INVALID_REFERENCE', message, { resource });
  }
  if (!isPlainRecord(bindings) || !Object.values(bindings).every(isBindingRecord)) {
    refuse('INVALID_ANNOTATION', 'parameter bindings must be objects by JSON pointer');
  }
}

function isBindingRecord(value: unknown): boolean {
  // Provenance is optional, and null counts as absent here.
  return isPlainRecord(value) && isPlainRecord(value.provenance ?? {});
}
