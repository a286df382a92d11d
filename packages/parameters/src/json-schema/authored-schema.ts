/*
 * Walks an authored JSON Schema from its root and collects the nodes that stand where schemas
 * stand, each with its JSON pointer. The role of a place, told by `childRole` from the role of its
 * parent, decides whether a value is walked, checked or passed over as data. A schema node has its
 * keywords checked before it is listed, so a caller gets the full list or a `ProjectionError`.
 */
import { escapeSegment, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { parameterLimits } from '../dialect.ts';
import { childRole, type AuthoredRole } from './authored-roles.ts';
import { assertNumericFormat } from './numeric-formats.ts';
import { ProjectionError } from './projection-error.ts';
import { assertQuantityClaims } from './quantity-claims.ts';

const jsonTypes = ['null', 'boolean', 'integer', 'number', 'string', 'array', 'object'] as const;
export type JsonType = (typeof jsonTypes)[number];

export interface AuthoredNode {
  readonly node: PlainRecord;
  readonly pointer: string;
}

/** Projects a schema within another one; `types` are those that its values are already known to have. */
export type ProjectSchema = (
  authored: unknown,
  pointer: string,
  types?: readonly JsonType[],
) => PlainRecord;

/**
 * Checks that a schema is built as JSON Schema asks, as far as the projection reads it, and gives its
 * nodes. Patterns are not tried: the author's expressions run only on values, under a time limit.
 */
export function admitAuthoredSchema(schema: PlainRecord): AuthoredNode[] {
  const nodes: AuthoredNode[] = [];
  // The walk keeps its own stack instead of recursing, so a very deep schema meets the depth limit
  // below and not the end of the call stack.
  const open: Step[] = [{ value: schema, role: 'schema', pointer: '', depth: 0 }];
  let count = 0;
  for (let step = open.pop(); step !== undefined; step = open.pop()) {
    const { value, role, pointer, depth } = step;
    // Boolean schemas have no keywords: they are neither counted nor listed among the nodes.
    if (role === 'data' || (role === 'schema' && typeof value === 'boolean')) continue;
    // Maps and lists of schemas count too, and each key or index adds a level: the schema at
    // `/properties/a` has depth 2.
    count += 1;
    if (count > parameterLimits.maximumNodes || depth > parameterLimits.maximumDepth) {
      const message = 'SCHEMA_LIMIT: depth or node budget exceeded';
      throw new ProjectionError('SCHEMA_LIMIT', pointer, message);
    }
    if (role === 'schema-array' ? !Array.isArray(value) : !isPlainRecord(value)) {
      const expected = role === 'schema-array' ? 'a list of schemas' : 'an object';
      throw new ProjectionError('INVALID_SCHEMA', pointer, `${pointer} must be ${expected}`);
    }
    if (role === 'schema') {
      const node = value as PlainRecord;
      assertKeywords(node, pointer);
      nodes.push({ node, pointer });
    }
    for (const [key, member] of Object.entries(value as PlainRecord)) {
      // A keyword set to undefined counts as absent. By its usual role it would fail the check for
      // an object or a list.
      open.push({
        value: member,
        role: member === undefined ? 'data' : childRole(role, key, member),
        pointer: `${pointer}/${escapeSegment(key)}`,
        depth: depth + 1,
      });
    }
  }
  return nodes;
}

interface Step {
  readonly value: unknown;
  readonly role: AuthoredRole;
  readonly pointer: string;
  readonly depth: number;
}

function assertKeywords(node: PlainRecord, pointer: string): void {
  const { type, required, dependentRequired = {}, format } = node;
  const fail = (keyword: string, expected: string): never => {
    const message = `${pointer}/${keyword} must be ${expected}`;
    throw new ProjectionError('INVALID_SCHEMA', `${pointer}/${keyword}`, message);
  };
  // Wrapping and flattening treats a single name and a list of names alike.
  if (type !== undefined && ![type].flat().every((name) => jsonTypes.includes(name as JsonType))) {
    fail('type', 'a JSON type or a list of them');
  }
  if (node.enum !== undefined && !Array.isArray(node.enum)) fail('enum', 'a list of values');
  if (required !== undefined && !isNameList(required)) fail('required', 'a list of names');
  // The default of `dependentRequired` stands in for undefined only, so an explicit null is
  // refused here.
  if (!isPlainRecord(dependentRequired) || !Object.values(dependentRequired).every(isNameList)) {
    fail('dependentRequired', 'an object with lists of names');
  }
  assertQuantityClaims(node, pointer);
  if (format !== undefined) assertNumericFormat(node, format, `${pointer}/format`);
}

function isNameList(value: unknown): boolean {
  return Array.isArray(value) && value.every((name) => typeof name === 'string');
}
