// User messages are the person's words, words about them, or reminders of the host. Here is how to tell.

import type { InternalMark, ProviderMessage, UserMessage } from './messages.ts';

const reminderKinds: ReadonlySet<string> = new Set([
  'interrupt-recovery',
  'safeguard',
  'approval-answer',
]);
const abandonedTurn = 'abandoned-turn';
const outsideAgent = 'external-agent';

/** What the person wrote, for whichever agent. */
export function isPersonsMessage(message: ProviderMessage): message is UserMessage {
  return message.role === 'user' && !isHostReminder(message);
}

/** The host tells the model something that the person didn't say. */
export function isHostReminder(message: ProviderMessage): boolean {
  const kind = kindOf(message);
  return message.role === 'user' && kind !== undefined && reminderKinds.has(kind);
}

export function isInterruptRecovery(message: ProviderMessage): boolean {
  return message.role === 'user' && kindOf(message) === 'interrupt-recovery';
}

/** The person's words of a turn that ended before they had joined the history. */
export function isAbandonedTurn(message: ProviderMessage): message is UserMessage {
  return message.role === 'user' && kindOf(message) === abandonedTurn;
}

/** The words of an abandoned turn keep their id, so that a repetition of the turn takes their place. */
export function abandonedTurnOf(message: UserMessage): UserMessage {
  return { ...message, metadata: { ...message.metadata, qivInternal: { kind: abandonedTurn } } };
}

/** Marks the person's message of a turn that an outside agent ran: which one, and where. */
export interface OutsideAgentMark extends InternalMark {
  readonly kind: 'external-agent';
  readonly agentId?: string;
  readonly deviceId?: string;
  readonly hostId?: string;
  readonly acpSessionId?: string;
  /** The run under which the agent was prompted, a colon, and the request. */
  readonly acpPromptedRequestId?: string;
}

export function outsideAgentMarkOf(message: ProviderMessage): OutsideAgentMark | undefined {
  if (message.role !== 'user' || kindOf(message) !== outsideAgent) return undefined;
  return message.metadata?.qivInternal as OutsideAgentMark;
}

/** What an agent of another maker has said, called or shown. */
export function isOfOutsideAgent({ metadata }: ProviderMessage): boolean {
  return metadata?.qivInternal?.['origin'] === 'external';
}

/** Marks come from stored rows, so their form isn't taken for granted. */
function kindOf(message: ProviderMessage): string | undefined {
  const kind: unknown = message.metadata?.qivInternal?.kind;
  return typeof kind === 'string' ? kind : undefined;
}
