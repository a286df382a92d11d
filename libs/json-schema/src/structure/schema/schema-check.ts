/*
 * Walks a JSON Structure document and gathers its findings in one shared array. The document is
 * judged as a whole first, then its imports are expanded, then the root keywords, the root schema
 * and the tree of definitions are checked in turn. Records visited as schemas are noted in a map
 * with their places, and the last step, the search for types that lead back to themselves, starts
 * from that map, so it has to come after the walk. The walk descends by containment and doesn't
 * follow references, so a type that refers to itself doesn't make it recurse.
 */
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { isDeeperThan, MAX_DEPTH } from '../../depth.ts';
import type { FindType } from '../definitions.ts';
import type { StructureFinding } from '../findings.ts';
import { expandImports, type ExpandedSchema, type SchemaResources } from '../imports.ts';
import {
  isTypeDefinition,
  nameMapKeywords,
  schemaKeywords,
  schemaListKeywords,
} from '../keywords.ts';
import { checkCompound } from './compound-rules.ts';
import { checkConstants } from './constant-rules.ts';
import { checkConstraints } from './constraint-rules.ts';
import { checkDocumentKeywords } from './document-rules.ts';
import { checkInheritance } from './inheritance-rules.ts';
import { findingAt, openNode, placeBelow, type SchemaPlace } from './schema-node.ts';
import { checkType } from './type-rules.ts';
import { findValuelessLoops } from './valueless-loops.ts';

/**
 * All faults of a JSON Structure document; none when it is sound. The validation and composition keywords
 * are always in force. Documents that it imports are taken from `resources`, by their URI.
 */
export function checkSchema(document: unknown, resources?: SchemaResources): StructureFinding[] {
  return openSchema(document, resources).findings;
}

/** A schema document with its imports in their places, and its faults. */
export function openSchema(
  document: unknown,
  resources?: SchemaResources,
): { document: PlainRecord; findings: StructureFinding[] } {
  // An unfit document ends here: imports are expanded only in a record whose depth is within the
  // limit, and the caller gets an empty document with the one finding.
  const fault = documentFault(document);
  if (fault !== undefined) return { document: {}, findings: [fault] };
  const expanded = expandImports(document as PlainRecord, resources);
  return { document: expanded.document, findings: checkExpandedSchema(expanded) };
}

function documentFault(document: unknown): StructureFinding | undefined {
  const root = { path: '#' };
  // Asked before the record test, so that null gets a code of its own.
  if (document === null) return findingAt(root, 'SCHEMA_NULL', 'the schema document is null');
  if (!isPlainRecord(document)) {
    return findingAt(root, 'SCHEMA_INVALID_TYPE', 'a schema document is an object');
  }
  // Measured on the document as given, before its imports are expanded, because the walk below
  // recurses level by level.
  return isDeeperThan(document, MAX_DEPTH)
    ? findingAt(root, 'SCHEMA_MAX_DEPTH_EXCEEDED', `a schema has at most ${MAX_DEPTH} levels`)
    : undefined;
}

interface SchemaCheck {
  readonly findType: FindType;
  readonly origins: ExpandedSchema['origins'];
  readonly findings: StructureFinding[];
  /**
   * Keyed by object identity: a record that is reached twice keeps the place of the last visit.
   */
  readonly places: Map<PlainRecord, SchemaPlace>;
}

function checkExpandedSchema(expanded: ExpandedSchema): StructureFinding[] {
  const { document, findType, origins, findings } = expanded;
  // The findings of the expansion are copied, so later reports don't grow the array that belongs
  // to `expanded`.
  const check: SchemaCheck = {
    findType,
    origins,
    findings: [...findings],
    places: new Map(),
  };
  const root = { path: '#' };
  checkDocumentKeywords(openNode(document, root, findType, check.findings));
  checkSchemaAt(check, document, root, { mayLackType: true });
  // Absent or null definitions count as an empty namespace, which yields no finding.
  checkNamespace(check, getOwn(document, 'definitions') ?? {}, placeBelow(root, 'definitions'));
  reportValuelessLoops(check);
  return check.findings;
}

/**
 * A member that is no type definition is taken for a nested namespace. In `{ A: { B: { type:
 * 'string' } } }`, A is a namespace and B is checked as a schema at `#/definitions/A/B`; a plain
 * value in the place of A or B ends in the finding below.
 */
function checkNamespace(check: SchemaCheck, namespace: unknown, place: SchemaPlace): void {
  if (!isPlainRecord(namespace)) {
    const message = 'it is neither a type nor a namespace of types';
    check.findings.push(findingAt(place, 'SCHEMA_INVALID_TYPE', message));
    return;
  }
  for (const [name, member] of Object.entries(namespace)) {
    // An imported member starts a new place: the path is that of the importing keyword, and from
    // here on only the pointer into the resource grows, which findingAt puts before the message.
    const origin = check.origins.get(member as object);
    const memberPlace =
      origin === undefined
        ? placeBelow(place, name)
        : { path: origin.importedAt, imported: `${origin.resource}#${origin.pointer}` };
    if (isTypeDefinition(member)) checkSchemaAt(check, member, memberPlace);
    else checkNamespace(check, member, memberPlace);
  }
}

function checkSchemaAt(
  check: SchemaCheck,
  schema: unknown,
  place: SchemaPlace,
  { mayLackType = false } = {},
): void {
  // A value that isn't a record is neither noted in `places` nor looked into.
  if (!isPlainRecord(schema)) {
    check.findings.push(findingAt(place, 'SCHEMA_INVALID_TYPE', 'a schema is an object'));
    return;
  }
  check.places.set(schema, place);
  const node = openNode(schema, place, check.findType, check.findings);
  // A missing type doesn't end the check: the rules below still run, so one schema may yield
  // several findings.
  if (!mayLackType && !isTypeDefinition(schema)) {
    node.report('SCHEMA_MISSING_TYPE', 'the schema has no type');
  }
  checkType(node);
  checkInheritance(node);
  checkCompound(node);
  checkConstants(node);
  checkConstraints(node);
  for (const { below, member } of subschemasOf(schema)) {
    // Conditions are often written without the type that stands beside them.
    const isCondition = ['if', 'then', 'else'].includes(below[0]);
    // The leave to lack a type holds for the condition itself and isn't handed down: a schema
    // nested within an `if` needs its type again.
    checkSchemaAt(check, member, placeBelow(place, ...below), { mayLackType: isCondition });
  }
}

interface Subschema {
  /**
   * The steps from the schema to the member: the keyword, then an index or a name where the
   * keyword holds several.
   */
  readonly below: readonly [keyword: string, ...rest: (string | number)[]];
  readonly member: unknown;
}

/** Members of the wrong kind are left out where a rule reports them with the keyword's own code. */
function subschemasOf(schema: PlainRecord): Subschema[] {
  const subschemas: Subschema[] = [];
  for (const [keyword, value] of Object.entries(schema)) {
    if (keyword === 'definitions') continue; // only the root has them, and they are no part of its type
    if (schemaKeywords.has(keyword)) {
      // `additionalProperties: false` is no schema to descend into. Under the other keywords of
      // this set the value is passed on whatever it is, so a wrong one gets SCHEMA_INVALID_TYPE.
      const isChecked = keyword === 'additionalProperties' && !isPlainRecord(value);
      if (!isChecked) subschemas.push({ below: [keyword], member: value });
    } else if (schemaListKeywords.has(keyword) && Array.isArray(value)) {
      for (const [index, member] of value.entries()) {
        subschemas.push({ below: [keyword, index], member });
      }
    } else if (nameMapKeywords.has(keyword) && isPlainRecord(value)) {
      for (const [name, member] of Object.entries(value)) {
        subschemas.push({ below: [keyword, name], member });
      }
    }
  }
  return subschemas;
}

function reportValuelessLoops({ findType, findings, places }: SchemaCheck): void {
  for (const schema of findValuelessLoops(findType, places.keys())) {
    // The search follows references through `findType` and so may return a record that the walk
    // hasn't entered; its finding then points at the root.
    const place = places.get(schema) ?? { path: '#' };
    const message = 'the type leads back to itself without a step into the value';
    findings.push(findingAt(place, 'SCHEMA_REF_CIRCULAR', message));
  }
}
