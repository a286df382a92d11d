import { getOwn, isPlainRecord, type JsonObject } from '@zorlen/core';
import type { UsageLimit } from './failures.ts';
import type { Configuration } from './options.ts';

/** Token counts of a session, as agents report them. */
export interface SessionUsage {
  readonly totalTokens: number;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly thoughtTokens?: number;
  readonly cachedReadTokens?: number;
  readonly cachedWriteTokens?: number;
}

/** What a chat keeps of an agent's session, so that a later turn can go on in it. */
export interface AcpSessionRecord {
  /** "" when none was opened. */
  readonly acpSessionId: string;
  readonly hostId?: string;
  readonly acpPromptedRequestId: string | null;
  readonly cwd: string;
  readonly mode?: string;
  /** The mode that Qiv chose, or null when the person did. */
  readonly defaultModeId?: string | null;
  readonly model?: string;
  readonly config?: Configuration;
  readonly acpPriorUsage?: SessionUsage;
  readonly title?: string;
  /** Null takes back an earlier one. */
  readonly limit?: UsageLimit | null;
}

/** The record in the marks of a stored message, which may be of another version. */
export function readSessionRecord(mark: JsonObject): AcpSessionRecord | undefined {
  const { acpSessionId, cwd } = mark;
  if (typeof acpSessionId !== 'string' || typeof cwd !== 'string') return undefined;
  const text = (name: string) => {
    const value = getOwn(mark, name);
    return typeof value === 'string' ? { [name]: value } : {};
  };
  const usage = usageField(mark);
  const { limit, defaultModeId, acpPromptedRequestId: prompted } = mark;
  return {
    acpSessionId,
    cwd,
    acpPromptedRequestId: typeof prompted === 'string' ? prompted : null,
    ...text('hostId'),
    ...text('mode'),
    ...text('model'),
    ...text('title'),
    ...((typeof defaultModeId === 'string' || defaultModeId === null) && { defaultModeId }),
    ...(usage && { acpPriorUsage: usage }),
    ...(isPlainRecord(limit) &&
      typeof limit.resetsAt === 'number' && { limit: limit as unknown as UsageLimit }),
  };
}

/** The prior usage in a session record. */
export function usageField(record: { readonly acpPriorUsage?: unknown }): SessionUsage | undefined {
  const { acpPriorUsage: usage } = record;
  if (!isPlainRecord(usage)) return undefined;
  const required = ['totalTokens', 'inputTokens', 'outputTokens'];
  if (!required.every((name) => usageNumber(usage[name]))) return undefined;
  const optional = ['thoughtTokens', 'cachedReadTokens', 'cachedWriteTokens'];
  const names = [...required, ...optional.filter((name) => usageNumber(usage[name]))];
  return Object.fromEntries(names.map((name) => [name, usage[name]])) as unknown as SessionUsage;
}

export function usageNumber(value: unknown): boolean {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}
