import { getOwn, isPlainRecord, setOwn, type PlainRecord } from '@zorlen/core';

/** Lays one record over another, member by member. Lists are replaced as a whole. */
export function mergeRecords(
  base: Readonly<PlainRecord>,
  over: Readonly<PlainRecord>,
): PlainRecord {
  const merged = { ...base };
  for (const [key, value] of Object.entries(over)) {
    const before = getOwn(merged, key);
    const isNested = isPlainRecord(before) && isPlainRecord(value);
    setOwn(merged, key, isNested ? mergeRecords(before, value) : value);
  }
  return merged;
}
