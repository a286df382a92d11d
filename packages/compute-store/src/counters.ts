import type { SQLTagStore } from 'node:sqlite';

/** What the store knows of itself without counting. */
export interface Counters {
  /** The records of the current generation, and their bytes. */
  entries: number;
  logicalBytes: number;
  /** The bytes of all contents that some retention holds, each counted once. */
  pinnedBytes: number;
  generation: number;
}

/** A transaction under way. Whoever changes records changes the counters with them. */
export interface Change {
  readonly sql: SQLTagStore;
  readonly counters: Counters;
}

const keys = {
  entries: 'entries',
  logicalBytes: 'logical_bytes',
  pinnedBytes: 'pinned_bytes',
  generation: 'generation',
} as const satisfies Record<keyof Counters, string>;

/** Counters of a new database, which has all of them from the start. */
export const initialCounters = `
  INSERT OR IGNORE INTO meta VALUES
    ('${keys.entries}', 0), ('${keys.logicalBytes}', 0), ('${keys.pinnedBytes}', 0), ('${keys.generation}', 1);`;

export function readCounters(sql: SQLTagStore): Counters {
  const rows = sql.all`SELECT key, value FROM meta`;
  const values = new Map(rows.map(({ key, value }) => [key, Number(value)]));
  return {
    entries: values.get(keys.entries)!,
    logicalBytes: values.get(keys.logicalBytes)!,
    pinnedBytes: values.get(keys.pinnedBytes)!,
    generation: values.get(keys.generation)!,
  };
}

export function readGeneration(sql: SQLTagStore): number {
  return Number(sql.get`SELECT value FROM meta WHERE key = ${keys.generation}`!['value']);
}

export function writeCounters({ sql, counters }: Change): void {
  for (const [name, key] of Object.entries(keys)) {
    sql.run`UPDATE meta SET value = ${counters[name as keyof Counters]} WHERE key = ${key}`;
  }
}
