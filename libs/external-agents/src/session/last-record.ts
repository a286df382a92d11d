import { outsideAgentMarkOf, type ProviderMessage } from '@zorlen/agent-host/contract';
import type { JsonObject } from '@zorlen/core';
import { readSessionRecord, type AcpSessionRecord } from './record.ts';

/**
 * The agent's last session in a chat on this device. Where only others have had one, that tells no more than what was
 * set in it.
 */
export function lastRecordOf(
  transcript: readonly ProviderMessage[],
  agentId: string,
  deviceId: string,
): AcpSessionRecord | undefined {
  const sessions = transcript.toReversed().flatMap((message) => {
    const mark = outsideAgentMarkOf(message);
    const record =
      mark?.agentId === agentId ? readSessionRecord(mark as unknown as JsonObject) : undefined;
    // Older marks name no device, and mostly come from this one.
    return record ? { record, isOwn: (mark!.deviceId ?? deviceId) === deviceId } : [];
  });
  const own = sessions.find(({ isOwn }) => isOwn);
  if (own) return own.record;
  const [foreign] = sessions;
  return foreign && { ...foreign.record, acpSessionId: '' };
}
