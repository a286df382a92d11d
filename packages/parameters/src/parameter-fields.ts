import {
  escapeSegment,
  formatPointer,
  isArrayIndex,
  isPlainRecord,
  memberAt,
  parsePointer,
  type JsonObject,
  type PlainRecord,
} from '@zorlen/core';
import { expandImports, typesOf, type ExpandedSchema } from '@zorlen/json-schema';
import { refuse } from './admission-error.ts';
import { parameterLimits, rootResource } from './dialect.ts';

/** A parameter schema with the documents that it may import. */
export interface SchemaDocuments {
  readonly schema: JsonObject;
  readonly resources?: Readonly<Record<string, JsonObject>> | undefined;
}

/** A node of a schema document; what was imported has the place that it came from. */
export interface SchemaPlace {
  readonly resource: string;
  readonly pointer: string;
  readonly node: PlainRecord;
}

/** One place in the values that the schema describes. */
export interface ParameterField {
  /** JSON pointer into the values; "*" stands for every index of an array. */
  readonly pointer: string;
  /** Every schema node that speaks about the place: also what its type refers to, and its alternatives. */
  readonly places: readonly SchemaPlace[];
}

/** A schema of a few kilobytes can describe billions of fields by referring to its types again and again. */
const MAX_FIELDS = 50_000;

/** Every field of a schema, containers before their members. A type within itself is entered only once. */
export function* parameterFields(documents: SchemaDocuments): Generator<ParameterField> {
  const expanded = expandImports(documents.schema, documents.resources);
  const open: Level[] = [{ pointer: '', places: rootPlaces(expanded), above: undefined, depth: 0 }];
  let count = 0;
  for (let level = open.pop(); level !== undefined; level = open.pop()) {
    const { pointer, places, depth } = level;
    count += 1;
    if (count > MAX_FIELDS) {
      refuse('INVALID_SCHEMA', `parameter schema describes more than ${MAX_FIELDS} fields`);
    }
    yield { pointer, places };
    if (depth === parameterLimits.maximumDepth) continue; // no value reaches further down
    for (const [segment, starts] of membersOf(places)) {
      const below = withRelatedPlaces(expanded, starts).filter(
        ({ node }) => !isWithin(level, node),
      );
      if (below.length === 0) continue;
      const place = `${pointer}/${escapeSegment(segment)}`;
      open.push({ pointer: place, places: below, above: level, depth: depth + 1 });
    }
  }
}

interface Level extends ParameterField {
  readonly above: Level | undefined;
  readonly depth: number;
}

function isWithin(level: Level | undefined, node: PlainRecord): boolean {
  for (let current = level; current !== undefined; current = current.above) {
    if (current.places.some((place) => place.node === node)) return true;
  }
  return false;
}

/** The field at one pointer, or nothing. Unlike the list above, it reaches any depth of a recursive type. */
export function parameterFieldAt(
  documents: SchemaDocuments,
  pointer: string,
): ParameterField | undefined {
  const segments = parsePointer(pointer);
  if (!segments) return undefined;
  const expanded = expandImports(documents.schema, documents.resources);
  let places = rootPlaces(expanded);
  for (const segment of segments) {
    const starts = places.flatMap((place) => memberPlaces(place, segment));
    places = withRelatedPlaces(expanded, starts);
  }
  return places.length > 0 ? { pointer, places } : undefined;
}

function rootPlaces(expanded: ExpandedSchema): SchemaPlace[] {
  return withRelatedPlaces(expanded, [
    { resource: rootResource, pointer: '', node: expanded.document },
  ]);
}

/** The schemas of properties by their names, of a tuple's items by their indices, and of an array's by "*". */
function membersOf(places: readonly SchemaPlace[]): Map<string, SchemaPlace[]> {
  const members = new Map<string, SchemaPlace[]>();
  const add = (segment: string, found: readonly SchemaPlace[]) => {
    if (found.length > 0) members.set(segment, [...(members.get(segment) ?? []), ...found]);
  };
  for (const place of places) {
    for (const [segment, ...path] of namedMembersOf(place.node)) {
      add(segment, placeWithin(place, ...path));
    }
    add('*', placeWithin(place, 'items'));
  }
  return members;
}

/** The members that a node names: the segment that each has in the values, and the path to its schema. */
function namedMembersOf(node: PlainRecord): [segment: string, keyword: string, name: string][] {
  const { type, tuple, selector } = node;
  if (type === 'tuple' && Array.isArray(tuple)) {
    return tuple.map((name, index) => [String(index), 'properties', String(name)]);
  }
  const keyword = type === 'choice' && selector === undefined ? 'choices' : 'properties';
  const schemas = node[keyword];
  const names = isPlainRecord(schemas) ? Object.keys(schemas) : [];
  return names.map((name) => [name, keyword, name]);
}

/** What a schema says about one member, which it may know only as one of many. */
function memberPlaces(place: SchemaPlace, segment: string): SchemaPlace[] {
  if (place.node.type === 'any') return [place]; // what may be anything may hold anything
  const members = membersOf([place]);
  const items = isArrayIndex(segment) ? members.get('*') : undefined;
  const known = [...(members.get(segment) ?? []), ...(items ?? [])];
  if (known.length > 0 || segment === '*') return known;
  return [...placeWithin(place, 'additionalProperties'), ...placeWithin(place, 'values')];
}

/** Adds all that speaks about the same values: types that are referred to or extended, and combined schemas. */
function withRelatedPlaces(
  expanded: ExpandedSchema,
  starts: readonly SchemaPlace[],
): SchemaPlace[] {
  const found = new Map(starts.map((place) => [place.node, place]));
  // The table grows while it is walked.
  for (const place of found.values()) {
    for (const related of [...referredPlaces(expanded, place), ...combinedPlaces(place)]) {
      if (!found.has(related.node)) found.set(related.node, related);
    }
  }
  return [...found.values()];
}

function referredPlaces(expanded: ExpandedSchema, { node }: SchemaPlace): SchemaPlace[] {
  const references = typesOf(node).map((type) => memberAt(type, '$ref'));
  return [...references, node.$root, node.$extends]
    .flat()
    .flatMap((reference) => definitionPlace(expanded, reference) ?? []);
}

function definitionPlace(
  { document, findType, origins }: ExpandedSchema,
  reference: unknown,
): SchemaPlace | undefined {
  const node = findType(reference);
  if (!node) return undefined;
  const pointer = node === document ? '' : decodeURIComponent(String(reference).slice(1));
  return { resource: rootResource, pointer, ...origins.get(node), node };
}

function combinedPlaces(place: SchemaPlace): SchemaPlace[] {
  const { type, selector } = place.node;
  // With a selector, a choice is itself what was chosen.
  const choices = type === 'choice' && selector !== undefined ? ['choices'] : [];
  return ['allOf', 'anyOf', 'oneOf', ...choices].flatMap((keyword) => {
    const schemas = place.node[keyword];
    if (typeof schemas !== 'object' || schemas === null) return [];
    return Object.keys(schemas).flatMap((key) => placeWithin(place, keyword, key));
  });
}

function placeWithin({ resource, pointer, node }: SchemaPlace, ...path: string[]): SchemaPlace[] {
  const member = path.reduce<unknown>(memberAt, node);
  if (!isPlainRecord(member)) return [];
  return [{ resource, pointer: pointer + formatPointer(path), node: member }];
}
