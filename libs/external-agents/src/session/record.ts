import { getOwn, isPlainRecord, type JsonObject } from '@zorlen/core';
import { confirmedValues, optionOfCategory, type Configuration } from '../agents/options.ts';
import type { UsageLimit } from '../dialects/dialect.ts';
import { usageField, type SessionUsage } from '../dialects/session-usage.ts';
import type { SessionPresentation } from '../projection/presentation.ts';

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

/** What a session remembers from turn to turn. */
export interface SessionMemory {
  readonly cwd: string;
  readonly sessionId: string | undefined;
  readonly presentation: SessionPresentation;
  readonly promptedRequestId: string | null;
  readonly defaultModeId: string | null | undefined;
  readonly priorUsage: SessionUsage | undefined;
  readonly limit: UsageLimit | undefined;
}

/** The record that a turn leaves, after the chat's earlier one. */
export function sessionRecordOf(
  memory: SessionMemory,
  turn: {
    readonly model?: string | undefined;
    readonly record?: AcpSessionRecord | undefined;
  },
): AcpSessionRecord {
  const { presentation, priorUsage } = memory;
  const { record: earlier } = turn;
  const { configOptions, hostId, title = earlier?.title } = presentation;
  const mode = optionOfCategory(configOptions, 'mode')?.currentValue ?? presentation.modeId;
  const model = optionOfCategory(configOptions, 'model')?.currentValue ?? turn.model;
  const defaultModeId =
    memory.defaultModeId === undefined ? earlier?.defaultModeId : memory.defaultModeId;
  const limit = memory.limit ?? (earlier?.limit ? null : undefined);
  return {
    acpSessionId: memory.sessionId ?? '',
    acpPromptedRequestId: memory.promptedRequestId,
    cwd: memory.cwd,
    config: confirmedValues(configOptions),
    ...(hostId !== undefined && { hostId }),
    ...(mode !== undefined && { mode }),
    ...(defaultModeId !== undefined && { defaultModeId }),
    ...(model !== undefined && { model }),
    ...(priorUsage && { acpPriorUsage: priorUsage }),
    ...(title !== undefined && { title }),
    ...(limit !== undefined && { limit }),
  };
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
