import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { rowEnvelopeSchema, rowSchemas } from './row-schemas.ts';
import type { ChatLogRow, OpaqueRow } from './rows.ts';

/** What a line of a log is. It is never refused: whoever reads decides what to do without it. */
export type ClassifiedRow =
  | { readonly kind: 'known'; readonly row: ChatLogRow }
  | { readonly kind: 'opaque'; readonly row: OpaqueRow }
  /** No row at all. */
  | { readonly kind: 'quarantined' };

export type ReadableRow = Exclude<ClassifiedRow, { readonly kind: 'quarantined' }>;

const quarantined: ClassifiedRow = { kind: 'quarantined' };

export function classifyLogJson(text: string): ClassifiedRow {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return quarantined;
  }
  return classifyLogRow(value);
}

/** Rows are never changed, so each is checked once, however many folds it goes through. */
const classified = new WeakMap<object, ClassifiedRow>();

export function classifyLogRow(value: unknown): ClassifiedRow {
  if (!isPlainRecord(value)) return quarantined;
  return classified.getOrInsertComputed(value, () => classifyRecord(value));
}

function classifyRecord(value: PlainRecord): ClassifiedRow {
  const schema = typeof value.type === 'string' ? getOwn(rowSchemas, value.type) : undefined;
  // The schema of a type has the envelope too, so that one check suffices for nearly all rows.
  if (schema?.safeParse(value).success) {
    return { kind: 'known', row: value as unknown as ChatLogRow };
  }
  if (!rowEnvelopeSchema.safeParse(value).success) return quarantined;
  return { kind: 'opaque', row: value as unknown as OpaqueRow };
}
