import { escapeSegment, isPlainRecord, memberAt, type PlainRecord } from '@zorlen/core';
import type { ParameterManifest } from '@zorlen/types';

export interface PlacedText {
  /** JSON pointer into the values. */
  readonly pointer: string;
  readonly text: string;
}

/**
 * Finds a text such as "12 mm" where the model takes a plain number. Nothing says in which unit the model
 * counts, so the text can't be converted.
 */
export async function unitlessTextParameter(
  manifest: Pick<ParameterManifest, 'bindings'>,
  schema: PlainRecord,
  values: unknown,
): Promise<PlacedText | undefined> {
  const candidates = [...unitTextsForNumbers(values, schema)];
  if (candidates.length === 0) return undefined;
  const { resolveParameterBinding } = await import('@zorlen/parameters');
  const { validateJsonSchemaValue } = await import('@zorlen/json-schema/json-schema-value');
  const found = candidates.find(
    ({ pointer, text, node }) =>
      resolveParameterBinding(manifest, pointer)?.unit === undefined &&
      !validateJsonSchemaValue(node, text),
  );
  return found && { pointer: found.pointer, text: found.text };
}

/** "12 mm", "-.5in", "1/2 \"" and "90°", but neither "1e3" nor "12 / 3". */
const numberWithUnit =
  /^\s*[+-]?[\d.,]*\d[.,]?(?:e[+-]?\d+)?(?:\/\d+)?\s*(?!e[+-]?\d)[\p{L}°%'"′″[]/iu;

function* unitTextsForNumbers(
  value: unknown,
  node: PlainRecord | undefined,
  pointer = '',
): Generator<PlacedText & { readonly node: PlainRecord }> {
  if (typeof value === 'string') {
    if (node && describesNumber(node) && numberWithUnit.test(value)) {
      yield { pointer, text: value, node };
    }
    return;
  }
  const isArray = Array.isArray(value);
  if (!isArray && !isPlainRecord(value)) return;
  for (const [key, member] of Object.entries(value)) {
    const child = childSchema(node, key, isArray);
    yield* unitTextsForNumbers(member, child, `${pointer}/${escapeSegment(key)}`);
  }
}

function describesNumber({ type, ...node }: PlainRecord): boolean {
  return (
    [type].flat().some((name) => name === 'number' || name === 'integer') ||
    branchesOf(node).some(describesNumber)
  );
}

/** The schema of a member: the node's own, else the first that one of its branches has. */
function childSchema(
  node: PlainRecord | undefined,
  key: string,
  isArray: boolean,
): PlainRecord | undefined {
  if (!node) return undefined;
  const { items, properties } = node;
  const own =
    isArray && !Array.isArray(items) ? items : memberAt(isArray ? items : properties, key);
  if (isPlainRecord(own)) return own;
  for (const branch of branchesOf(node)) {
    const child = childSchema(branch, key, isArray);
    if (child) return child;
  }
  return undefined;
}

function branchesOf({ allOf, anyOf, oneOf }: PlainRecord): PlainRecord[] {
  return [allOf, anyOf, oneOf].flat().filter(isPlainRecord);
}
