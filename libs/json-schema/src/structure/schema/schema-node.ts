import { formatPointer, type PlainRecord } from '@zorlen/core';
import { builtInTypesOf, type FindType } from '../definitions.ts';
import type { StructureFinding } from '../findings.ts';

/** One schema on the way through its document, as the rules see it. */
export interface SchemaNode {
  readonly schema: PlainRecord;
  /** The built-in types that its values can have; nothing when its `type` doesn't tell. */
  readonly types: ReadonlySet<string> | undefined;
  readonly findType: FindType;
  /** Adds a finding about a member of the schema, or about the schema itself. */
  report(code: StructureFinding['code'], message: string, ...member: (string | number)[]): void;
}

/** The place of a schema in its document. What was imported has the place of the importing keyword. */
export interface SchemaPlace {
  readonly path: string;
  /** The place in the document that the schema was imported from, with that document's URI. */
  readonly imported?: string;
}

export function placeBelow(place: SchemaPlace, ...segments: (string | number)[]): SchemaPlace {
  const pointer = formatPointer(segments);
  if (place.imported === undefined) return { path: place.path + pointer };
  return { path: place.path, imported: place.imported + pointer };
}

export function openNode(
  schema: PlainRecord,
  place: SchemaPlace,
  findType: FindType,
  findings: StructureFinding[],
): SchemaNode {
  return {
    schema,
    findType,
    types: builtInTypesOf(findType, schema),
    report(code, message, ...member) {
      findings.push(findingAt(placeBelow(place, ...member), code, message));
    },
  };
}

export function findingAt(
  { path, imported }: SchemaPlace,
  code: StructureFinding['code'],
  message: string,
): StructureFinding {
  return { code, message: imported === undefined ? message : `${imported}: ${message}`, path };
}
