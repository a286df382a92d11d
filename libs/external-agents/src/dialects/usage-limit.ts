import { isPlainRecord } from '@zorlen/core';
import type { UsageLimit } from './dialect.ts';

/** Reads a limit from the record in which an adapter tells it. */
export function usageLimitIn(told: unknown): UsageLimit | undefined {
  if (!isPlainRecord(told)) return undefined;
  const inside = isPlainRecord(told.rateLimit) ? told.rateLimit : told;
  const { resetsAt, window, rateLimitType } = inside;
  if (typeof resetsAt !== 'number' || !Number.isFinite(resetsAt)) return undefined;
  const named = window ?? rateLimitType;
  return { resetsAt, ...(typeof named === 'string' && { window: named }) };
}
