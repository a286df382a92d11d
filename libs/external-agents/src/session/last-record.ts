import { outsideAgentMarkOf, type ProviderMessage } from '@zorlen/agent-host/contract';
import type { JsonObject } from '@zorlen/core';
import { readSessionRecord, type AcpSessionRecord } from './record.ts';

/**
 * The agent's last session in a chat on this device. What others tell of theirs counts for nothing: it would choose the
 * session in which the agent goes on here, and its mode.
 */
export function lastRecordOf(
  transcript: readonly ProviderMessage[],
  agentId: string,
  deviceId: string,
): AcpSessionRecord | undefined {
  for (const message of transcript.toReversed()) {
    const mark = outsideAgentMarkOf(message);
    if (mark?.agentId !== agentId || mark.deviceId !== deviceId) continue;
    const record = readSessionRecord(mark as unknown as JsonObject);
    if (record) return record;
  }
  return undefined;
}
