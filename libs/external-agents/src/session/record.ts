import { getOwn, isPlainRecord, type JsonObject } from '@zorlen/core';
import type { Configuration } from '../agents/options.ts';
import { usageField, type SessionUsage } from '../projection/session-usage.ts';
import type { UsageLimit } from './failures.ts';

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
