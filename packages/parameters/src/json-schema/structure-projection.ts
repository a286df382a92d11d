/*
 * Translates an authored JSON Schema into one for JSON Structure, starting at the resolved root
 * and working through referred types until no new ones turn up. projectSchema handles one node: a
 * reference becomes a named definition, and other nodes that judge values are split into
 * alternatives by type and joined again. One Translation object is shared and changed throughout,
 * collecting definitions, pending types, quantities and reached nodes. Quantities are keyed by the
 * identity of projected objects, which quantityBindingsOf later looks up.
 */
import { formatPointer, setOwn, type PlainRecord } from '@zorlen/core';
import type { ParameterBindingDeclaration } from '@zorlen/types';
import type { JsonType, ProjectSchema } from './authored-schema.ts';
import { combinesSchemas, compositionOf } from './composition.ts';
import { pickPresent } from './pick-present.ts';
import { unsupported } from './projection-error.ts';
import { quantityClaimsOf } from './quantity-claims.ts';
import { resolveLocalSchema } from './references.ts';
import { judgesValues, typedSchemaOf } from './typed-schema.ts';

export interface StructureProjection {
  readonly schema: PlainRecord;
  /** The authored quantities, for which JSON Structure has no keywords, by the projected node. */
  readonly quantities: ReadonlyMap<object, AuthoredQuantity>;
  /** The authored nodes that describe values. Types that nothing refers to are left out. */
  readonly reached: ReadonlySet<object>;
}

export interface AuthoredQuantity {
  readonly binding: ParameterBindingDeclaration;
  readonly pointer: string;
}

/** Translates an admitted JSON Schema. Unless its root says otherwise, it describes an object. */
export function projectToStructure(authored: PlainRecord): StructureProjection {
  const root = resolveLocalSchema(authored, authored);
  const translation: Translation = {
    authored,
    root,
    definitions: {},
    names: authoredNamesOf(authored),
    referred: new Map(),
    quantities: new Map(),
    reached: new Set(),
    nullableQuantities: 0,
  };
  const schema = { type: 'object', ...projectSchema(translation, root, '', ['object']) };
  // Types refer to further types, which join the list while it is walked.
  for (const [target, { name, pointer }] of translation.referred) {
    // A schema that refers back to its root gets the root translated again as a definition, with
    // the same object default as at the top.
    const types: JsonType[] | undefined = target === root ? ['object'] : undefined;
    // Under plain assignment an authored name such as __proto__ would set the prototype instead of
    // adding a member.
    setOwn<unknown>(
      translation.definitions,
      name,
      projectSchema(translation, target, pointer, types),
    );
  }
  const { definitions, quantities, reached } = translation;
  const hasDefinitions = Object.keys(definitions).length > 0;
  return { schema: hasDefinitions ? { ...schema, definitions } : schema, quantities, reached };
}

interface Translation {
  readonly authored: PlainRecord;
  readonly root: PlainRecord;
  readonly definitions: PlainRecord;
  /** The names that the author gave to types. */
  readonly names: ReadonlyMap<unknown, string>;
  /**
   * Both the queue of types to translate and the memo of names given: a target keeps its first
   * entry, so later references reuse it and recursive types come to an end.
   */
  readonly referred: Map<PlainRecord, { readonly name: string; readonly pointer: string }>;
  readonly quantities: Map<object, AuthoredQuantity>;
  readonly reached: Set<object>;
  nullableQuantities: number;
}

const annotations = [
  'title',
  'description',
  'default',
  'examples',
  'deprecated',
  'readOnly',
  'writeOnly',
];

/** Constraints that JSON Structure has no words for. */
const inexpressible = [
  'unevaluatedProperties',
  'unevaluatedItems',
  'contentSchema',
  '$dynamicRef',
  '$recursiveRef',
];

function projectSchema(
  translation: Translation,
  authored: unknown,
  pointer: string,
  types?: readonly JsonType[],
): PlainRecord {
  if (authored === true) return { type: 'any' };
  if (authored === false) return { not: { type: 'any' } };
  const node = authored as PlainRecord;
  const foreign = inexpressible.find((keyword) => node[keyword] !== undefined);
  if (foreign !== undefined) return unsupported(foreign, pointer);
  const judgement =
    typeof node.$ref === 'string'
      ? referenceTo(translation, node, pointer)
      : judgementOf(translation, node, pointer, types);
  const projected = { ...pickPresent(node, annotations), ...judgement };
  const binding = quantityClaimsOf(node);
  // The key is this very object; a copy of it in the schema would not match, and
  // quantityBindingsOf would refuse the quantity.
  if (binding) translation.quantities.set(projected, { binding, pointer });
  translation.reached.add(node);
  return projected;
}

function referenceTo(translation: Translation, node: PlainRecord, pointer: string): PlainRecord {
  const { authored, names, referred } = translation;
  // Annotations and quantity keywords beside a $ref are carried over by projectSchema, but the
  // result here is only a type, which has no room for further constraints.
  if (judgesValues(node) || combinesSchemas(node)) {
    return unsupported('constraints beside a $ref', pointer);
  }
  const target = resolveLocalSchema(authored, node);
  let definition = referred.get(target);
  if (!definition) {
    // Targets outside the named definitions are numbered by how many types were referred to
    // before, so an unnamed third one is qivReferencedType2.
    const name =
      names.get(target) ?? reservedName(translation, `qivReferencedType${referred.size}`);
    definition = { name, pointer: String(node.$ref).slice(1) };
    referred.set(target, definition);
  }
  return { type: typeReference(definition.name) };
}

/**
 * Integer is left out because number already admits whole numbers.
 */
const allTypes: readonly JsonType[] = ['null', 'boolean', 'number', 'string', 'array', 'object'];

function judgementOf(
  translation: Translation,
  node: PlainRecord,
  pointer: string,
  knownTypes: readonly JsonType[] | undefined,
): PlainRecord {
  const project: ProjectSchema = (authored, place, types) =>
    projectSchema(translation, authored, place, types);
  const types = node.type === undefined ? knownTypes : ([node.type].flat() as JsonType[]);
  const combined = compositionOf(node, pointer, project, types);
  if (!types && !judgesValues(node)) {
    return Object.keys(combined).length > 0 ? combined : { type: 'any' };
  }
  // Types that the node rules out drop away here: with no type known, an enum of 'a' and 1 leaves
  // a number and a string alternative.
  const alternatives = (types ?? allTypes).flatMap<PlainRecord>(
    (type) => typedSchemaOf(node, type, pointer, project) ?? [],
  );
  const nullable = quantityClaimsOf(node) && nullableQuantityOf(translation, alternatives);
  const own = nullable ?? unionOf(alternatives);
  if (!own.anyOf || !combined.anyOf) return { ...combined, ...own }; // a `not` of its own rules out everything
  // One object holds only one anyOf, so the combined one moves into allOf, where it must hold
  // along with the node's own.
  const { anyOf, allOf = [], ...others } = combined;
  return { ...own, ...others, allOf: [...(allOf as unknown[]), { anyOf }] };
}

/** The schema of values that fit one of the alternatives, each of which is about another type. */
function unionOf(alternatives: readonly PlainRecord[]): PlainRecord {
  const [only, ...others] = alternatives;
  if (!only) return { not: { type: 'any' } };
  if (others.length === 0) return only;
  // A union lists only the names of primitive types; whatever says more is an alternative of its own.
  const names = alternatives.filter(isPrimitiveName).map(({ type }) => type);
  const schemas = alternatives.filter((schema) => !isPrimitiveName(schema));
  if (schemas.length === 0) return { type: names };
  if (names.length === 0) return { anyOf: schemas };
  // For null, boolean and a string with minLength this gives that string schema followed by a type
  // list of null and boolean.
  return { anyOf: [...schemas, { type: names.length === 1 ? names[0] : names }] };
}

function isPrimitiveName(schema: PlainRecord): boolean {
  return Object.keys(schema).length === 1 && schema.type !== 'object';
}

/** A quantity or null: the number's own rules become a type, so that its binding has a node to govern. */
function nullableQuantityOf(
  translation: Translation,
  alternatives: readonly PlainRecord[],
): PlainRecord | undefined {
  const number = alternatives.find(({ type }) => type !== 'null');
  if (!number || alternatives.length !== 2 || !alternatives.some(({ type }) => type === 'null')) {
    return undefined;
  }
  // A quantity of type number or null with minimum 0 becomes a reference to qivNullableQuantity0
  // beside null, and the definition keeps the minimum.
  const name = reservedName(translation, `qivNullableQuantity${translation.nullableQuantities}`);
  translation.nullableQuantities += 1;
  translation.definitions[name] = number;
  return { type: [typeReference(name), 'null'] };
}

function authoredNamesOf(authored: PlainRecord): Map<unknown, string> {
  // A name in both keywords goes to the definitions entry; a $defs schema hidden that way gets a
  // generated name when referred to.
  const byName = { ...(authored.$defs as PlainRecord), ...(authored.definitions as PlainRecord) };
  return new Map(Object.entries(byName).map(([name, schema]) => [schema, name]));
}

function reservedName({ names }: Translation, name: string): string {
  if ([...names.values()].includes(name)) unsupported('reserved definition name', '');
  return name;
}

function typeReference(name: string): PlainRecord {
  // The reference is a URI fragment and is percent-decoded on reading, so a type named 50% is
  // written as 50%25.
  return { $ref: `#${formatPointer(['definitions', name])}`.replaceAll('%', '%25') };
}
