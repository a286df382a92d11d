// Reminders for an agent that doesn't get further.

import type { UserMessage } from '../../contract/messages.ts';
import { reminderText } from './reminder.ts';

/**
 * The count goes in as given, so 1 would read "1 times". The text has no reminder tags yet;
 * safeguardMessage puts them on.
 */
export function repeatedCallText(toolName: string, times: number): string {
  return `You made the same call to ${toolName} ${times} times and got the same result each time. It will not change by itself. Use what the result says, try another way, or tell the person what keeps you from going on. If you make the same call again and again, Qiv stops the run.`;
}

export function emptySearchesText(times: number): string {
  return `Your last ${times} searches found nothing. List the folders to see what there is, or ask the person where to look.`;
}

/**
 * The count must be of failures without a passed run between them, or "in a row" would be untrue.
 */
export function failedTestsText(times: number): string {
  return `The tests failed ${times} times in a row. Stop changing details: read the failures and the whole model again, say what is really wrong, and then make one change for it.`;
}

/**
 * A path may hold any characters. A closing reminder tag in it is defused once the text goes
 * through safeguardMessage.
 */
export function failingFileText(path: string, times: number): string {
  return `Your last ${times} calls on ${path} failed. Read the file as it is now before you go on, and check the path and the text that you give.`;
}

/**
 * Speaks to the model while its run can still go on, where stoppedInVainText tells the person of
 * the end. The number counts answers, not calls.
 */
export function answersInVainText(answers: number): string {
  return `In your last ${answers} answers no tool of yours changed a file or passed a test. Stop looking around: make the change with what you know, or tell the person what you have found and what keeps you from going on. If you go on like this, Qiv stops the run.`;
}

/** Tells the person why the run has ended. */
export function stoppedInVainText(answers: number): string {
  return `In ${answers} answers, no tool of the agent changed a file or passed a test, so Qiv stopped it. Resume it if it should go on looking, or tell it how to go on.`;
}

/** Tells the person why the run has ended. */
export function stoppedText(toolName: string): string {
  return `The agent kept repeating the same call (${toolName}) without getting further, so Qiv stopped it. Tell it how to go on.`;
}

/** Tells a model whose calls come as text. People also ask it how such a call looks. */
export function writtenCallText(toolName: string): string {
  return `You wrote a call of ${toolName} as text, so nothing was done by it. If the person wants it done and it isn't yet, make the call itself. If it was an example, say so in one sentence.`;
}

/** Tells the person why the run has ended. */
export function stoppedWritingCallsText(toolName: string): string {
  return `The model writes calls such as ${toolName} as text in place of making them, so nothing comes of them. Choose a model that is made for using tools.`;
}

/**
 * The id follows from the anchor alone, so two messages for one anchor share an id whatever they
 * say. The timestamp comes from the caller, and nothing here reads a clock. As opensTurn isn't
 * set, attachTurnContexts doesn't count the message to the turn behind it: the context of that
 * turn is laid after it.
 */
export function safeguardMessage(anchorId: string, text: string, timestamp: number): UserMessage {
  return {
    id: `qiv:safeguard:${anchorId}`,
    role: 'user',
    content: reminderText(text),
    metadata: {
      qivInternal: { kind: 'safeguard', anchorId, pruning: 'preserve-until-compaction' },
      timestamp,
    },
  };
}
