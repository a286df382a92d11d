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
  const candidates = textsForNumbers(schema, values).filter(({ text }) =>
    numberWithUnit.test(text),
  );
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
  /^\s*[+-]?[\d.,]*\d[.,]?(?:e[+-]?\d+)?(?:\/\d+)?\s*(?!e[+-]?\d)[\p{L}°%"'′″[]/iu;

/** The texts that stand where the schema describes a number, in the order of the values. */
export function textsForNumbers(
  node: PlainRecord | undefined,
  value: unknown,
  pointer = '',
): (PlacedText & { readonly node: PlainRecord })[] {
  if (!node) return [];
  if (typeof value === 'string') {
    return describesNumber(node) ? [{ pointer, text: value, node }] : [];
  }
  const isArray = Array.isArray(value);
  if (!isArray && !isPlainRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) =>
    textsForNumbers(childSchema(node, key, isArray), member, `${pointer}/${escapeSegment(key)}`),
  );
}

function describesNumber({ type, ...node }: PlainRecord): boolean {
  return (
    [type].flat().some((name) => name === 'number' || name === 'integer') ||
    branchesOf(node).some(describesNumber)
  );
}

/** The schema of a member: the node's own, else the first that one of its branches has. */
function childSchema(node: PlainRecord, key: string, isArray: boolean): PlainRecord | undefined {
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
