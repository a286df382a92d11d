import type { PlainRecord } from '@zorlen/core';

/** The record's members that have one of the names, in the order of these. */
export function pickPresent(record: PlainRecord, names: readonly string[]): PlainRecord {
  const present = names.filter((name) => record[name] !== undefined);
  return Object.fromEntries(present.map((name) => [name, record[name]]));
}
