import type { PlainRecord } from '@zorlen/core';

/** Deeper schemas and values are refused, so that every other walk may recurse. */
export const MAX_DEPTH = 256;

export function isDeeperThan(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (levels === 0) return true;
  if (Array.isArray(value)) return value.some((item) => isDeeperThan(item, levels - 1));
  for (const key in value) {
    if (isDeeperThan((value as PlainRecord)[key], levels - 1)) return true;
  }
  return false;
}
