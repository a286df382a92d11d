/*
 * Picks the source of the token counts once a prompt is answered: the usage in the answer itself
 * or, for Grok without one, the counts in _meta added onto the prior usage.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { grokPromptUsageOf } from './grok-presentation.ts';
import { usageField, type SessionUsage } from './session-usage.ts';

/** What the session has used once the prompt is answered. Grok tells of the prompt alone. */
export function promptUsageOf(
  answer: PlainRecord,
  agentId: string,
  prior: SessionUsage | undefined,
): SessionUsage | undefined {
  if (isPlainRecord(answer.usage) || agentId !== 'grok') {
    return usageField({ acpPriorUsage: answer.usage });
  }
  const usage = grokPromptUsageOf(answer._meta);
  if (!usage) return undefined;
  const count = (name: string) => (typeof usage[name] === 'number' ? usage[name] : 0);
  const [read, created] = [count('cachedReadTokens'), count('cacheCreationTokens')];
  const { inputTokens = 0, outputTokens = 0, totalTokens = 0 } = prior ?? {};
  // Cached tokens are taken out of the input and counted apart: 1000 input with 600 read and 100
  // created adds 300. The floor of zero keeps the running total from shrinking.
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
