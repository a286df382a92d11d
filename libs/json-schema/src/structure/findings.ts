import type { PlainRecord } from '@zorlen/core';

/** One fault of a schema document or of a value. */
export interface StructureFinding {
  /** The code that JSON Structure publishes for such a fault. */
  readonly code: `SCHEMA_${string}` | `INSTANCE_${string}`;
  readonly message: string;
  /** "#" and the JSON pointer of the place, in the schema document or in the value. */
  readonly path: string;
}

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

const MAX_SHOWN_CHARACTERS = 40;

/** A value as a message shows it. */
export function shown(value: unknown): string {
  if (Array.isArray(value)) return 'a list';
  if (typeof value === 'object' && value !== null) return 'an object';
  if (typeof value !== 'string') return String(value);
  const isCut = value.length > MAX_SHOWN_CHARACTERS;
  return JSON.stringify(isCut ? `${value.slice(0, MAX_SHOWN_CHARACTERS)}…` : value);
}
