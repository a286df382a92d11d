import {
  escapeSegment,
  formatPointer,
  getOwn,
  isPlainRecord,
  setOwn,
  type PlainRecord,
} from '@zorlen/core';
import { isDeeperThan, MAX_DEPTH } from '../depth.ts';
import { segmentsOfReference, typeFinder, type FindType } from './definitions.ts';
import type { StructureFinding } from './findings.ts';
import { isTypeDefinition, roleOfMember, type SchemaRole } from './keywords.ts';

/** Documents that a schema may import, by their URI. Nothing else is ever looked up. */
export type SchemaResources = Readonly<Record<string, unknown>>;

/** Where an imported type comes from. */
export interface TypeOrigin {
  readonly resource: string;
  /** JSON pointer of the type in that document. */
  readonly pointer: string;
  /** The place of the importing keyword in the root document, as findings name it. */
  readonly importedAt: string;
}

export interface ExpandedSchema {
  /** The document with the imported types in their places; itself when it imports nothing. */
  readonly document: PlainRecord;
  readonly findType: FindType;
  /** The origins of the imported types, by their copies in the document. */
  readonly origins: ReadonlyMap<object, TypeOrigin>;
  readonly findings: readonly StructureFinding[];
}

const importKeywords = ['$import', '$importdefs'] as const;

/** What speaks about a document rather than about its root type. */
const documentKeywords: ReadonlySet<string> = new Set([
  '$schema',
  '$id',
  '$uses',
  '$offers',
  '$root',
  'definitions',
  ...importKeywords,
]);

const MAX_IMPORT_STEPS = 32;

/** Documents that import each other twice over would double with every step. */
const MAX_COPIED_NODES = 100_000;

interface Expansion {
  readonly resources: SchemaResources;
  readonly origins: Map<object, TypeOrigin>;
  readonly findings: StructureFinding[];
  readonly finished: Map<unknown, PlainRecord>;
  /** The documents being expanded: meeting one again is a cycle. */
  readonly open: Set<unknown>;
  copiedNodes: number;
}

/** Puts copies of all imported types in the places where a document imports them. */
export function expandImports(
  document: PlainRecord,
  resources: SchemaResources = {},
): ExpandedSchema {
  const expansion: Expansion = {
    resources,
    origins: new Map(),
    findings: [],
    finished: new Map(),
    open: new Set(),
    copiedNodes: 0,
  };
  const expanded = expandDocument(expansion, document);
  const { origins, findings } = expansion;
  return { document: expanded, findType: typeFinder(expanded), origins, findings };
}

function expandDocument(expansion: Expansion, document: PlainRecord): PlainRecord {
  const definitions = getOwn(document, 'definitions') ?? {};
  if (!isPlainRecord(definitions)) return document;
  if (!isImporting(document) && !hasImports(definitions)) return document;
  const expanded = expandNamespace(expansion, definitions, ['definitions']);
  addImports(expansion, expanded, document, []); // at the root they mean the root namespace
  return { ...without(document, importKeywords), definitions: expanded };
}

function isImporting(namespace: PlainRecord): boolean {
  return importKeywords.some((keyword) => Object.hasOwn(namespace, keyword));
}

function hasImports(namespace: PlainRecord): boolean {
  return (
    isImporting(namespace) ||
    Object.values(namespace).some((member) => isNamespace(member) && hasImports(member))
  );
}

function isNamespace(member: unknown): member is PlainRecord {
  return isPlainRecord(member) && !isTypeDefinition(member);
}

function expandNamespace(
  expansion: Expansion,
  namespace: PlainRecord,
  segments: readonly string[],
): PlainRecord {
  const expanded = without(namespace, importKeywords);
  for (const [name, member] of Object.entries(expanded)) {
    if (isNamespace(member)) {
      setOwn<unknown>(expanded, name, expandNamespace(expansion, member, [...segments, name]));
    }
  }
  addImports(expansion, expanded, namespace, segments);
  return expanded;
}

/** Adds what the keywords of `source` import. Names that the namespace already has keep their meaning. */
function addImports(
  expansion: Expansion,
  namespace: PlainRecord,
  source: PlainRecord,
  segments: readonly string[],
): void {
  for (const keyword of importKeywords) {
    if (!Object.hasOwn(source, keyword)) continue;
    const importedAt = `#${formatPointer([...segments, keyword])}`;
    const types = importedTypes(expansion, source[keyword], keyword, segments.slice(1), importedAt);
    for (const [name, type] of Object.entries(types)) {
      if (!Object.hasOwn(namespace, name)) setOwn(namespace, name, type);
    }
  }
}

function importedTypes(
  expansion: Expansion,
  uri: unknown,
  keyword: (typeof importKeywords)[number],
  namespace: readonly string[],
  importedAt: string,
): PlainRecord {
  const document = openResource(expansion, uri, importedAt);
  if (document === undefined) return {};
  const copier: Copier = { expansion, resource: String(uri), namespace, importedAt };
  const definitions = getOwn(document, 'definitions');
  const types = isPlainRecord(definitions)
    ? copyNamespace(copier, definitions, '/definitions')
    : {};
  if (keyword === '$importdefs' || !isTypeDefinition(document)) return types;

  const name = getOwn(document, 'name');
  if (typeof name !== 'string') {
    const message = `the root type of ${String(uri)} has no name`;
    expansion.findings.push({ code: 'SCHEMA_KEYWORD_INVALID_TYPE', message, path: importedAt });
  } else if (!Object.hasOwn(types, name)) {
    setOwn(types, name, copyType(copier, without(document, documentKeywords), ''));
  }
  return types;
}

/** The expanded document behind a URI. Its own faults are reported where it is imported. */
function openResource(
  expansion: Expansion,
  uri: unknown,
  importedAt: string,
): PlainRecord | undefined {
  const { resources, findings, finished, open } = expansion;
  const report = (code: StructureFinding['code'], message: string): undefined => {
    findings.push({ code, message, path: importedAt });
  };
  if (typeof uri !== 'string') return report('SCHEMA_KEYWORD_INVALID_TYPE', 'an import is a URI');
  if (expansion.copiedNodes > MAX_COPIED_NODES) {
    return report('SCHEMA_MAX_DEPTH_EXCEEDED', 'the imports copy too much');
  }
  const known = finished.get(uri);
  if (known !== undefined) return known;
  const source = getOwn(resources, uri);
  if (!isPlainRecord(source)) return report('SCHEMA_REF_NOT_FOUND', `no document ${uri} is given`);
  if (open.has(uri)) return report('SCHEMA_REF_CIRCULAR', `${uri} imports itself`);

  const earlierFindings = findings.length;
  open.add(uri);
  const isTooDeep = open.size > MAX_IMPORT_STEPS || isDeeperThan(source, MAX_DEPTH);
  const document = isTooDeep ? undefined : expandDocument(expansion, source);
  open.delete(uri);
  for (const { code, message, path } of findings.splice(earlierFindings)) {
    report(code, `${uri}${path}: ${message}`);
  }
  if (document === undefined || isDeeperThan(document, MAX_DEPTH)) {
    return report('SCHEMA_MAX_DEPTH_EXCEEDED', `${uri} is nested too deeply`);
  }
  finished.set(uri, document);
  return document;
}

interface Copier {
  readonly expansion: Expansion;
  readonly resource: string;
  /** Where the copies will stand: their references have to lead there. */
  readonly namespace: readonly string[];
  readonly importedAt: string;
}

function copyNamespace(copier: Copier, namespace: PlainRecord, pointer: string): PlainRecord {
  const copy: PlainRecord = {};
  copier.expansion.copiedNodes += 1;
  for (const [name, member] of Object.entries(namespace)) {
    const place = `${pointer}/${escapeSegment(name)}`;
    const copied = isNamespace(member)
      ? copyNamespace(copier, member, place)
      : copyType(copier, member, place);
    setOwn(copy, name, copied);
  }
  return copy;
}

function copyType(copier: Copier, type: unknown, pointer: string): unknown {
  const copy = copyMember(copier, type, 'schema');
  if (typeof copy === 'object' && copy !== null) {
    const { expansion, resource, importedAt } = copier;
    const origin = expansion.origins.get(type as object) ?? { resource, pointer };
    expansion.origins.set(copy, { ...origin, importedAt });
  }
  return copy;
}

function copyMember(copier: Copier, value: unknown, role: SchemaRole): unknown {
  if (role === 'data' || typeof value !== 'object' || value === null) return value;
  copier.expansion.copiedNodes += 1;
  if (Array.isArray(value)) return value.map((item) => copyMember(copier, item, role));
  const copy: PlainRecord = {};
  for (const [key, member] of Object.entries(value)) {
    const isReference = role === 'schema' && (key === '$ref' || key === '$extends');
    const copied = isReference
      ? movedReferences(copier.namespace, member)
      : copyMember(copier, member, roleOfMember(role, key, member));
    setOwn(copy, key, copied);
  }
  return copy;
}

/** A copied type still means its neighbours, which moved into the namespace with it. */
function movedReferences(namespace: readonly string[], references: unknown): unknown {
  if (Array.isArray(references)) return references.map((item) => movedReferences(namespace, item));
  const [root, ...names] = segmentsOfReference(references) ?? [];
  if (root !== 'definitions') return references;
  return `#${formatPointer([root, ...namespace, ...names])}`.replaceAll('%', '%25');
}

function without(record: PlainRecord, keys: Iterable<string>): PlainRecord {
  const rest = { ...record };
  for (const key of keys) delete rest[key];
  return rest;
}
