import { isPlainRecord, type PlainRecord } from '@zorlen/core';

/** The records of one of a GLB's lists. Others keep their places, since entries name each other by them. */
export function recordsIn(list: unknown): (PlainRecord | undefined)[] {
  return Array.isArray(list)
    ? list.map((entry: unknown) => (isPlainRecord(entry) ? entry : undefined))
    : [];
}

export function recordAt(list: unknown, index: unknown): PlainRecord | undefined {
  const entry: unknown = Array.isArray(list) && typeof index === 'number' ? list[index] : undefined;
  return isPlainRecord(entry) ? entry : undefined;
}
