import type { AssistantMetadata } from '@zorlen/agent-host/contract';
import type { JsonObject } from '@zorlen/core';
import type { PromptUsage } from '../dialects/dialect.ts';
import type { SessionUsage } from '../dialects/session-usage.ts';

/** What the answer to a prompt tells. */
export interface PromptReport extends PromptUsage {
  readonly model?: string | undefined;
}

interface Totals extends PromptReport {
  /** The model that the agent says has answered. */
  readonly servedModel?: string | undefined;
  /** How full the agent's context is. */
  readonly context?: JsonObject | undefined;
}

/** Gathers what a turn has used, from all that tells of it. */
export function createTurnTotals(priorUsage: SessionUsage | undefined) {
  let totals: Totals = {};
  return {
    add(told: Totals): void {
      const given = Object.entries(told).filter(([, value]) => value !== undefined);
      totals = { ...totals, ...Object.fromEntries(given) };
    },

    /** The metadata that carries the totals. Undefined when nothing was told. */
    metadata(): AssistantMetadata | undefined {
      if (Object.keys(totals).length === 0) return undefined;
      const { usage, promptUsage, cost, context, model, servedModel: answered = model } = totals;
      return {
        ...(answered !== undefined && { model: answered, responseModel: answered }),
        ...(usage && { usage: usageMetadata(usage, priorUsage) }),
        qivInternal: {
          ...(usage && { vendorUsage: { ...usage } }),
          ...(cost && { vendorCost: cost }),
          ...(promptUsage && { vendorPromptUsage: promptUsage }),
          ...(context && { vendorContext: context }),
        } as never,
      };
    },
  };
}

/** What this turn has used, in the form in which the chat counts tokens. */
function usageMetadata(usage: SessionUsage, prior: SessionUsage | undefined): JsonObject {
  const used = (name: keyof SessionUsage) => Math.max(0, (usage[name] ?? 0) - (prior?.[name] ?? 0));
  return {
    input: used('inputTokens'),
    output: used('outputTokens'),
    cacheRead: used('cachedReadTokens'),
    cacheWrite: used('cachedWriteTokens'),
    totalTokens: used('totalTokens'),
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
  };
}
