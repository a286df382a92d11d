import { getOwn, isPlainRecord, parsePointer, type PlainRecord } from '@zorlen/core';
import { isTypeDefinition } from './keywords.ts';

/** The segments of a reference within its document ("#/definitions/Hole"), or nothing when it is none. */
export function segmentsOfReference(reference: unknown): string[] | undefined {
  if (typeof reference !== 'string' || !reference.startsWith('#')) return undefined;
  try {
    return parsePointer(decodeURIComponent(reference.slice(1)));
  } catch {
    return undefined; // a bad percent code
  }
}

/** Returns the type that a reference names, or nothing. */
export type FindType = (reference: unknown) => PlainRecord | undefined;

/** Finds the types of one document, whose imports are already in their places. */
export function typeFinder(document: PlainRecord): FindType {
  const found = new Map<unknown, PlainRecord | undefined>();
  return (reference) => {
    if (!found.has(reference)) found.set(reference, findType(document, reference));
    return found.get(reference);
  };
}

function findType(document: PlainRecord, reference: unknown): PlainRecord | undefined {
  const [root, ...names] = segmentsOfReference(reference) ?? [];
  if (root !== 'definitions' || names.length === 0) return undefined;
  let found = getOwn(document, 'definitions');
  for (const [depth, name] of names.entries()) {
    // Namespaces are passed through, types are not.
    if (!isPlainRecord(found) || (depth > 0 && isTypeDefinition(found))) return undefined;
    found = getOwn(found, name);
  }
  if (isPlainRecord(found) && isTypeDefinition(found)) return found;
  // The root type counts as a definition under its own name.
  const isRootType = names.length === 1 && names[0] === document['name'];
  return isRootType && isTypeDefinition(document) ? document : undefined;
}

/** What a schema's `type` lists: names of built-in types, and records with a `$ref`. */
export function typesOf(schema: PlainRecord): readonly unknown[] {
  const type = getOwn(schema, 'type');
  if (type === undefined) return [];
  return Array.isArray(type) ? (type as unknown[]) : [type];
}

export function referenceOf(typeMember: unknown): unknown {
  return isPlainRecord(typeMember) ? getOwn(typeMember, '$ref') : undefined;
}

const MAX_FOLLOWED = 100; // hostile documents have chains of thousands at every schema

/** The built-in types that a schema's values can have, or nothing when its `type` doesn't tell. */
export function builtInTypesOf(
  findType: FindType,
  schema: PlainRecord,
): ReadonlySet<string> | undefined {
  const types = new Set<string>();
  const schemas = new Set([schema]); // grows while it is walked
  for (const current of schemas) {
    const members = typesOf(current);
    if (members.length === 0 || schemas.size > MAX_FOLLOWED) return undefined;
    for (const member of members) {
      if (typeof member === 'string') types.add(member);
      else {
        const target = findType(referenceOf(member));
        if (target === undefined) return undefined;
        schemas.add(target);
      }
    }
  }
  return types;
}
