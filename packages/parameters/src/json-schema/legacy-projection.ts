/*
 * Writes a parameter schema, which is JSON Structure, as draft-07 JSON Schema with quantity
 * keywords. The bindings are first gathered into one claim for each schema node, then the document
 * is walked with its pointers so that each node finds its claim. `projectNode` and `projectMember`
 * call each other: the first translates the keywords of a node, the second descends by the role of
 * each member and leaves data as it is. Bindings that disagree about a node end up as diagnostics.
 */
import { escapeSegment, isEqual, setOwn, type JsonObject, type PlainRecord } from '@zorlen/core';
import { expandImports, roleOfMember, type SchemaRole } from '@zorlen/json-schema';
import type { ParameterBinding, ParameterDiagnostic } from '@zorlen/types';
import { rootResource } from '../dialect.ts';
import type { SchemaDocuments } from '../parameter-fields.ts';
import { typeKeywordsOf } from './legacy-types.ts';
import { numberKeywords } from './typed-schema.ts';

export interface LegacyProjection {
  readonly schema: JsonObject;
  /** What the projection couldn't keep. */
  readonly diagnostics: readonly ParameterDiagnostic[];
}

/** The schema as draft-07 JSON Schema, with its bindings as the quantity keywords that authors write. */
export function projectToLegacySchema(
  documents: SchemaDocuments,
  bindings: Readonly<Record<string, ParameterBinding>>,
): LegacyProjection {
  const diagnostics: ParameterDiagnostic[] = [];
  const claims = claimsBySchemaPointer(bindings, diagnostics);
  const { document } = expandImports(documents.schema, documents.resources);
  // The node's own `$schema` is among the dropped keywords, so the spread can't replace the
  // draft-07 one.
  const schema = {
    $schema: 'http://json-schema.org/draft-07/schema#',
    ...projectNode(document, '', claims),
  };
  return { schema: schema as JsonObject, diagnostics };
}

type Claims = ReadonlyMap<string, PlainRecord>;

/** What the fields of each schema node agree on. */
function claimsBySchemaPointer(
  bindings: Readonly<Record<string, ParameterBinding>>,
  diagnostics: ParameterDiagnostic[],
): Claims {
  const claims = new Map<string, PlainRecord>();
  const disputed = new Set<string>();
  for (const { unit, quantityKind, space, reference, schema } of Object.values(bindings)) {
    const { resource, pointer } = schema;
    // Pointers into another resource are skipped, since they could match an unrelated node of the
    // root schema.
    if (resource !== rootResource || disputed.has(pointer)) continue;
    const claim = { unit, quantityKind, space, reference };
    // The first claim for a pointer is compared with itself and so is stored. Later ones have to
    // equal it in all four members.
    if (isEqual(claims.get(pointer) ?? claim, claim)) {
      claims.set(pointer, claim);
      continue;
    }
    claims.delete(pointer);
    // Remembering the pointer keeps a later binding from passing as the first one. With units mm,
    // cm and m, the second removes the claim and the third is skipped, so there is one diagnostic.
    disputed.add(pointer);
    diagnostics.push({
      code: 'PROJECTION_LOSS',
      message: 'bindings sharing this schema node disagree, so it carries none',
      resource,
      pointer,
    });
  }
  return claims;
}

/** Keywords that draft-07 hasn't, or that `structureOf` translates. */
const droppedKeywords = new Set([
  '$schema',
  '$id',
  '$uses',
  '$offers',
  '$root',
  '$import',
  '$importdefs',
  '$extends',
  'name',
  'abstract',
  'type',
  'tuple',
  'choices',
  'selector',
  'required',
  'precision',
  'scale',
  'has',
  'unit',
  'ucumUnit',
  'symbol',
  'symbols',
  'currency',
  'altnames',
  'altenums',
  'descriptions',
]);

/** Keywords that draft-07 has under another name. */
const renamedKeywords: Readonly<Record<string, string>> = {
  values: 'additionalProperties',
  keyNames: 'propertyNames',
  patternKeys: 'patternProperties',
  minEntries: 'minProperties',
  maxEntries: 'maxProperties',
  dependentRequired: 'dependencies',
};

function projectNode(node: PlainRecord, pointer: string, claims: Claims): PlainRecord {
  const project = (keyword: string): unknown => {
    const role = roleOfMember('schema', keyword, node[keyword]);
    // The pointer is built from the keyword as JSON Structure has it, not from its new name,
    // because the claims are keyed that way: `/values`, not `/additionalProperties`.
    return projectMember(node[keyword], role, `${pointer}/${escapeSegment(keyword)}`, claims);
  };
  const projected: PlainRecord = {};
  for (const keyword of Object.keys(node)) {
    if (droppedKeywords.has(keyword) || isMisleading(node, keyword)) continue;
    projected[renamedKeywords[keyword] ?? keyword] = project(keyword);
  }
  // This comes after the plain keywords, so the translated structure and the quantity keywords win
  // over a copied keyword of the same name.
  Object.assign(projected, structureOf(node, project), quantityKeywordsOf(claims.get(pointer)));
  const types = typeKeywordsOf(node.type);
  const apart = conditionsApart(node);
  // A `$ref` would silence the keywords beside it, and an `anyOf` made from the types would
  // overwrite the node's own. Either one becomes a separate condition.
  if ('$ref' in types || ('anyOf' in types && 'anyOf' in projected)) apart.push(types);
  else Object.assign(projected, types);
  if (apart.length === 0) return projected;
  // A node that is nothing but a reference becomes a bare `$ref`. With a title beside it, it
  // becomes the title and an `allOf` around the reference.
  if (apart.length === 1 && Object.keys(projected).length === 0) return apart[0]!;
  return { ...projected, allOf: [...((projected.allOf as unknown[] | undefined) ?? []), ...apart] };
}

/** Whether draft-07 would take the keyword for something else. */
function isMisleading(node: PlainRecord, keyword: string): boolean {
  if (keyword === 'properties') return node.type === 'tuple'; // a tuple's items, by name
  if (keyword === 'additionalProperties') return node.$extends !== undefined; // it would rule out what is inherited
  return numberKeywords.includes(keyword) && typeof node[keyword] === 'string'; // a limit of numbers that are text
}

/** What would clash with the node's own keywords: draft-07 ignores all that stands beside a `$ref`. */
function conditionsApart({ $root, $extends, required }: PlainRecord): PlainRecord[] {
  const references = [$root, $extends].flat().filter((reference) => reference !== undefined);
  // `required` is either a list of names, which `structureOf` keeps, or a list of such lists,
  // which becomes a condition here.
  const sets = Array.isArray(required) && required.some(Array.isArray) ? required : [];
  return [
    ...references.map(($ref) => ({ $ref })),
    // Exactly one of these sets of members has to be complete.
    ...(sets.length > 0 ? [{ oneOf: sets.map((names: unknown) => ({ required: names })) }] : []),
  ];
}

function structureOf(node: PlainRecord, project: (keyword: string) => unknown): PlainRecord {
  const { type, tuple, selector, required } = node;
  if (type === 'tuple') {
    const schemas = project('properties') as PlainRecord;
    // The `tuple` list gives the order, because `properties` knows its members only by name. Two
    // names give two items, with both length limits at 2.
    const items = (tuple as string[]).map((name) => schemas[name]);
    return { items, additionalItems: false, minItems: items.length, maxItems: items.length };
  }
  if (type === 'choice') {
    const choices = project('choices') as PlainRecord;
    // Without a selector the value is an object whose single member is named after the chosen
    // alternative, hence exactly one property.
    if (typeof selector !== 'string') {
      return {
        properties: choices,
        additionalProperties: false,
        minProperties: 1,
        maxProperties: 1,
      };
    }
    // With a selector, a member of the value names the alternative. The schema goes into an
    // `allOf` so that its own `properties`, `required` or `$ref` don't clash with the test of the
    // selector.
    const alternatives = Object.entries(choices).map(([name, schema]) => ({
      allOf: [schema],
      properties: { [selector]: { const: name } },
      required: [selector],
    }));
    return { oneOf: alternatives };
  }
  return Array.isArray(required) && !required.some(Array.isArray) ? { required } : {};
}

function quantityKeywordsOf(claim: PlainRecord = {}): PlainRecord {
  const keywords = {
    'x-qiv-unit': claim.unit,
    'x-qiv-quantity-kind': claim.quantityKind,
    'x-qiv-space': claim.space,
    'x-qiv-reference': claim.reference,
  };
  // A node without a claim gets the empty default, and so no keyword at all.
  return Object.fromEntries(Object.entries(keywords).filter(([, value]) => value !== undefined));
}

function projectMember(value: unknown, role: SchemaRole, pointer: string, claims: Claims): unknown {
  // Data such as defaults must keep its member names even where they look like keywords.
  if (role === 'data' || typeof value !== 'object' || value === null) return value;
  const placeOf = (key: string | number) => `${pointer}/${escapeSegment(String(key))}`;
  if (Array.isArray(value)) {
    return value.map((item, index) => projectMember(item, role, placeOf(index), claims));
  }
  if (role === 'schema') return projectNode(value as PlainRecord, pointer, claims);
  const projected: PlainRecord = {};
  for (const [name, member] of Object.entries(value)) {
    const memberRole = roleOfMember(role, name, member);
    // Names come from the schema. Plain assignment of `__proto__` would set the prototype and lose
    // the member.
    setOwn(projected, name, projectMember(member, memberRole, placeOf(name), claims));
  }
  return projected;
}
