import type { PlainRecord } from '@zorlen/core';

/** The members of those names that the record has, in their order. */
export function pickPresent(record: PlainRecord, names: readonly string[]): PlainRecord {
  const present = names.filter((name) => record[name] !== undefined);
  return Object.fromEntries(present.map((name) => [name, record[name]]));
}
