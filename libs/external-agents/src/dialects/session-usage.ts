/*
 * Gives token counts one shape, reads them back from a session record, and holds the number test
 * that both this reader and the Grok one apply.
 */
import { isPlainRecord } from '@zorlen/core';

/** Token counts of a session, as agents report them. */
export interface SessionUsage {
  readonly totalTokens: number;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly thoughtTokens?: number;
  readonly cachedReadTokens?: number;
  readonly cachedWriteTokens?: number;
}

/** The prior usage in a session record. */
export function usageField(record: { readonly acpPriorUsage?: unknown }): SessionUsage | undefined {
  const { acpPriorUsage: usage } = record;
  if (!isPlainRecord(usage)) return undefined;
  const required = ['totalTokens', 'inputTokens', 'outputTokens'];
  // One bad required count discards the record's usage, while a bad optional count is just left
  // out below.
  if (!required.every((name) => usageNumber(usage[name]))) return undefined;
  const optional = ['thoughtTokens', 'cachedReadTokens', 'cachedWriteTokens'];
  const names = [...required, ...optional.filter((name) => usageNumber(usage[name]))];
  return Object.fromEntries(names.map((name) => [name, usage[name]])) as unknown as SessionUsage;
}

export function usageNumber(value: unknown): boolean {
  // Zero passes; -1, 1.5, NaN and 2 ** 53 do not.
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}
