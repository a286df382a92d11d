// What a prompt has used and cost, which Grok tells of the prompt alone.

import { isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import { usageNumber, type SessionUsage } from '../session-usage.ts';

/**
 * The three counts are certain here, because grokPromptUsageOf returns nothing without them. Other
 * members come through JsonObject and need a type check before use.
 */
export interface GrokUsage extends JsonObject {
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly totalTokens: number;
}

const requiredCounts = ['inputTokens', 'outputTokens', 'totalTokens'];
const optionalCounts = ['cachedReadTokens', 'cacheCreationTokens', 'reasoningTokens'];
const flags = ['usageIsIncomplete', 'costIsPartial'];

/** The tokens and the cost of one prompt. A cost that may miss something is left out. */
export function grokPromptUsageOf(metadata: unknown): GrokUsage | undefined {
  const usage = isPlainRecord(metadata) ? metadata.usage : undefined;
  // One missing, negative or fractional required count discards the whole usage. Zero is a valid
  // count.
  if (!isPromptUsage(usage)) return undefined;
  const { usageIsIncomplete, costIsPartial, costUsdTicks, modelUsage } = usage;
  // Just a literal true withholds the cost, so an absent flag leaves it in.
  const isTrusted = usageIsIncomplete !== true && costIsPartial !== true;
  const rows = isPlainRecord(modelUsage)
    ? Object.entries(modelUsage).flatMap(([model, row]) => {
        // The empty array makes flatMap drop a model's row that lacks a required count, while the
        // other rows stay.
        if (!isPromptUsage(row)) return [];
        // A row's cost needs a complete prompt as well as a complete row: a partial flag on the
        // prompt removes the cost from each row.
        const isRowTrusted = isTrusted && row.costIsPartial !== true;
        const told = {
          ...countsOf(row),
          ...(costIsPartial === true && { costIsPartial: true }),
          ...(isRowTrusted && usageNumber(row.costUsdTicks) && { costUsdTicks: row.costUsdTicks }),
        };
        return [[model, told] as const];
      })
    : undefined;
  return {
    ...countsOf(usage),
    ...(isTrusted && usageNumber(costUsdTicks) && { costUsdTicks }),
    ...(rows && { modelUsage: Object.fromEntries(rows) }),
  } as GrokUsage;
}

function isPromptUsage(value: unknown): value is PlainRecord {
  return isPlainRecord(value) && requiredCounts.every((name) => usageNumber(value[name]));
}

function countsOf(usage: PlainRecord): JsonObject {
  // Optional counts pass the same number test and are left out when they fail it, not set to zero.
  const counts = [...requiredCounts, ...optionalCounts].filter((name) => usageNumber(usage[name]));
  const told = flags.filter((name) => typeof usage[name] === 'boolean');
  return Object.fromEntries([...counts, ...told].map((name) => [name, usage[name]])) as JsonObject;
}

const TICKS_IN_DOLLAR = 10_000_000_000;

export function grokVendorCostOf({ costUsdTicks }: GrokUsage): JsonObject | undefined {
  if (typeof costUsdTicks !== 'number') return undefined;
  // For example, 25_000_000_000 ticks become an amount of 2.5.
  return { amount: costUsdTicks / TICKS_IN_DOLLAR, currency: 'USD' };
}

/** What the session has used with the prompt. */
export function usageAfterPrompt(usage: GrokUsage, prior: SessionUsage | undefined): SessionUsage {
  const count = (name: string) => (typeof usage[name] === 'number' ? usage[name] : 0);
  const [read, created] = [count('cachedReadTokens'), count('cacheCreationTokens')];
  const { inputTokens = 0, outputTokens = 0, totalTokens = 0 } = prior ?? {};
  return {
    inputTokens: inputTokens + Math.max(0, usage.inputTokens - read - created),
    outputTokens: outputTokens + usage.outputTokens,
    totalTokens: totalTokens + usage.totalTokens,
    cachedReadTokens: (prior?.cachedReadTokens ?? 0) + read,
    cachedWriteTokens: (prior?.cachedWriteTokens ?? 0) + created,
    ...(usage.reasoningTokens !== undefined && {
      thoughtTokens: (prior?.thoughtTokens ?? 0) + count('reasoningTokens'),
    }),
  };
}
