import type { Turn, UserMessage } from '@zorlen/agent-host/contract';
import { lastRecordOf } from './last-record.ts';
import type { AcpSessionRecord } from './record.ts';

/**
 * Enters a turn into its chat. The person's message there carries the session that the agent works in, so that a later turn
 * can go on in it.
 */
export async function recordTurn(
  { chat, message }: Pick<Turn, 'chat' | 'message'>,
  { agentId, deviceId }: { readonly agentId: string; readonly deviceId: string },
) {
  const { id: messageId, metadata } = message;
  const withSession = (session: Partial<AcpSessionRecord>): UserMessage => ({
    ...message,
    metadata: {
      ...metadata,
      qivInternal: { ...session, kind: 'external-agent', agentId, deviceId },
    },
  });
  const replace = (session: Partial<AcpSessionRecord>) =>
    chat.append([
      { type: 'message.envelope-replaced', messageId, replacement: withSession(session) },
    ]);

  const transcript = await chat.history();
  const record = lastRecordOf(transcript, agentId, deviceId);
  const isKnown = transcript.some(({ id }) => id === messageId); // from an earlier attempt
  if (isKnown) await replace(record ?? {});
  else await chat.append([{ type: 'message.appended', message: withSession({}) }]);

  let latest = record;
  const remember = (session: AcpSessionRecord) => {
    latest = session;
    return replace(session);
  };
  return {
    /** The messages of the chat before the turn. */
    transcript,
    /** The chat's last session with the agent. */
    record,
    remember,
    /** Has the next turn begin a new session. */
    async giveUp(): Promise<void> {
      if (latest) await remember({ ...latest, acpSessionId: '' });
    },
  };
}
