// After an interruption nobody knows what the cancelled tools have done. The model is told to look before it repeats.

import { isPlainRecord, sha256Hex } from '@zorlen/core';
import type { History } from '../contract/history.ts';
import type { ProviderMessage, ToolOutputMessage, UserMessage } from '../contract/messages.ts';
import { callsOf, holdsAnswer } from '../contract/tool-calls.ts';
import { isCheckpoint } from '../messages/conversion.ts';
import { interruptRecoveryText } from './texts/interrupt-recovery.ts';

/** Why calls were interrupted. The earlier cause counts when two are as frequent. */
const interruptCauses = ['USER_INTERRUPTED', 'CLIENT_DISCONNECTED', 'STREAM_ERROR'] as const;
export type InterruptCause = (typeof interruptCauses)[number];

const DIGEST_LENGTH = 16; // hex digits: enough to tell the interruptions of one chat apart

/** Returns the reminder for the model. Nothing when the last answer came to its end, or the model was told already. */
export function createInterruptRecoveryMessage({
  messages,
  timestamp,
  isResumed = false,
}: {
  readonly messages: History;
  readonly timestamp: number;
  /** Whether the model goes on with the turn that was interrupted. */
  readonly isResumed?: boolean;
}): UserMessage | undefined {
  const interruption = lastInterruption(messages);
  if (!interruption) return undefined;
  const { parent, calls, outputs, isMereStop = false } = interruption;
  if (isMereStop && isResumed) return undefined;
  const causes = outputs.flatMap((output) => causeOf(output) ?? []);
  const cause = mostFrequent(causes) ?? causeOfCut(parent);

  const subject = parent?.id ?? calls.toSorted().join(':');
  const digest = sha256Hex(new TextEncoder().encode(`${subject}:${cause}`));
  const anchorId = digest.slice(0, DIGEST_LENGTH);
  const id = `qiv:interrupt-recovery:${anchorId}`;
  if (messages.some((message) => message.id === id)) return undefined;

  const answered = outputs.filter(({ toolCallId }) => calls.includes(toolCallId));
  const interrupted = answered.filter((output) => causeOf(output)).length;
  const completed = answered.length - interrupted;
  return {
    id,
    role: 'user',
    content: interruptRecoveryText({ cause, completed, interrupted, isMereStop }),
    metadata: {
      qivInternal: { kind: 'interrupt-recovery', anchorId, pruning: 'preserve-until-compaction' },
      timestamp,
    },
  };
}

interface Interruption {
  readonly parent: ProviderMessage | undefined;
  /** The ids of the parent's calls. */
  readonly calls: readonly string[];
  readonly outputs: readonly ToolOutputMessage[];
  /** The person stopped the turn where nothing was lost. Only the next wish needs to be told apart. */
  readonly isMereStop?: boolean;
}

function lastInterruption(messages: History): Interruption | undefined {
  const place = messages.findLastIndex(
    ({ role }) => role !== 'tool-output' && role !== 'tool-input',
  );
  const parent = messages[place];
  const outputs = messages.slice(place + 1).filter(({ role }) => role === 'tool-output');
  const calls = parent ? callsOf(parent).map(({ toolCallId }) => toolCallId) : [];
  const found = { parent, calls, outputs: outputs as readonly ToolOutputMessage[] };
  if (calls.length > 0 && found.outputs.some(causeOf)) return found;
  if (parent && wasMerelyStopped(parent, found.outputs)) {
    return { parent, calls: [], outputs: [], isMereStop: true };
  }
  const last = messages.at(-1);
  return last && wasCutOff(last) ? { parent: last, calls: [], outputs: [] } : undefined;
}

/** Whether the person stopped the model before it had said a word, or while it went on after calls that are done. */
function wasMerelyStopped(
  message: ProviderMessage,
  outputs: readonly ToolOutputMessage[],
): boolean {
  if (message.role !== 'assistant' || message.metadata?.stopReason !== 'aborted') return false;
  return !holdsAnswer(message) || outputs.length > 0;
}

function wasCutOff(message: ProviderMessage): boolean {
  // Without a word, the request was refused.
  if (message.role !== 'assistant' || message.content.length === 0) return false;
  const { stopReason } = message.metadata ?? {};
  // A checkpoint that nothing replaced is what a kill left of an answer.
  return stopReason === 'aborted' || stopReason === 'error' || isCheckpoint(message);
}

function causeOfCut(answer: ProviderMessage | undefined): InterruptCause {
  const stopReason = answer?.role === 'assistant' ? answer.metadata?.stopReason : undefined;
  if (stopReason === 'aborted') return 'USER_INTERRUPTED';
  return stopReason === 'error' ? 'STREAM_ERROR' : 'CLIENT_DISCONNECTED';
}

function causeOf({ content }: ToolOutputMessage): InterruptCause | undefined {
  const code = isPlainRecord(content) ? content.errorCode : undefined;
  return interruptCauses.find((cause) => cause === code);
}

function mostFrequent(causes: readonly InterruptCause[]): InterruptCause | undefined {
  const countOf = (cause: InterruptCause) => causes.filter((one) => one === cause).length;
  const most = Math.max(...interruptCauses.map(countOf));
  return most > 0 ? interruptCauses.find((cause) => countOf(cause) === most) : undefined;
}
