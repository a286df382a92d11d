/*
 * Feeds short transcripts to createInterruptRecoveryMessage and checks whether a reminder comes
 * back and what it says. Two builders make the messages, and one table sets them beside the
 * expected text, where undefined stands for no reminder. A reminder that comes must also keep its
 * lines short and not come twice.
 */
import { expect, test } from 'vitest';
import type { AssistantMessage, ProviderMessage } from '../contract/messages.ts';
import { createInterruptRecoveryMessage } from './recovery-reminder.ts';

/**
 * An empty text with no calls leaves content empty, which wasCutOff takes for a request that got
 * no word of answer.
 */
const answer = (
  calls: readonly string[],
  stopReason = 'toolUse',
  text = 'I edit it.',
): AssistantMessage => ({
  id: 'answer',
  role: 'assistant',
  content: [
    ...(text ? [{ type: 'text', text } as const] : []),
    ...calls.map((id) => ({ type: 'toolCall', id, name: 'edit_file', arguments: {} }) as const),
  ],
  metadata: { stopReason },
});
const output = (toolCallId: string, errorCode?: string): ProviderMessage => ({
  id: `result of ${toolCallId}`,
  role: 'tool-output',
  toolCallId,
  toolName: 'edit_file',
  content: errorCode === undefined ? {} : { errorCode, message: '' },
});
const merelyStopped =
  /^<system-reminder>\nThe previous turn was interrupted by the user\.\n<\/system-reminder>$/;
const reminderFor = (...messages: ProviderMessage[]) =>
  createInterruptRecoveryMessage({ messages, timestamp: 1 });

// Where b alone has USER_INTERRUPTED, 2 outputs less 1 interrupted leave 1 completed. Where two
// causes come once each, the tie goes to USER_INTERRUPTED, as it stands first in interruptCauses.
test.each<[what: string, messages: ProviderMessage[], said: RegExp | undefined]>([
  ['an answer that came to its end', [answer([], 'stop')], undefined],
  ['calls that all came to their end', [answer(['a']), output('a')], undefined],
  [
    'a call that the person cancelled',
    [answer(['a', 'b']), output('a'), output('b', 'USER_INTERRUPTED')],
    /by the user\. 1 tool call\(s\) completed\s+successfully and 1 were cancelled/,
  ],
  [
    'an answer that the person stopped before any call',
    [answer([], 'aborted')],
    /by the user\. Your last answer was cut off, and\s+no tool ran/,
  ],
  ['an answer that broke off', [answer([], 'error')], /with a stream error\. Your last answer/],
  ['a request that was refused', [answer([], 'error', '')], undefined],
  [
    'a request that was stopped before any answer',
    [answer(['a']), output('a'), answer([], 'aborted', '')],
    merelyStopped,
  ],
  [
    'an answer that the person stopped behind a call that is done',
    [answer(['a', 'b'], 'aborted'), output('a')],
    merelyStopped,
  ],
  ['calls beside a question', [answer(['a']), output('a', 'CALL_POSTPONED')], undefined],
  [
    'calls that ended for two reasons',
    [answer(['a', 'b']), output('a', 'CLIENT_DISCONNECTED'), output('b', 'USER_INTERRUPTED')],
    /by the user/,
  ],
  ['a call that merely failed', [answer(['a']), output('a', 'fileNotFound')], undefined],
])('%s', (_, messages, said) => {
  const reminder = reminderFor(...messages);
  if (!said) return expect(reminder).toBeUndefined();
  expect(reminder!.content).toMatch(said);
  expect(
    String(reminder!.content)
      .split('\n')
      .every(({ length }) => length <= 80),
  ).toBe(true);
  // The appended reminder is now the last message that is no tool's, with no outputs behind it, so
  // lastInterruption finds nothing and the ids are not even compared.
  expect(reminderFor(...messages, reminder!)).toBeUndefined(); // it is told once
});
