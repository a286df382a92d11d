/*
 * Covers both directions of a kept failure: making a diagnostic from a thrown value, and finding a
 * run's newest one again through the log's rows and the history's messages.
 */
import { CodedError } from '@zorlen/core';
import { expect, test } from 'vitest';
import { createTransportFailureDiagnostic, transportFailureOfRun } from './failure-diagnostic.ts';
import type { AssistantMessage } from './messages.ts';
import type { ChatLogRow } from './rows.ts';

test('a failure is kept with the chain of its causes, which may have no end', () => {
  const endless = Object.assign(new Error('lost'), { code: 'ECONNRESET', syscall: 'read' });
  // The error is its own cause, so a walk without a limit would never end.
  endless.cause = endless;
  const both = new AggregateError([endless, 'text'], 'Both failed', { cause: endless });
  const diagnostic = createTransportFailureDiagnostic(
    new CodedError('LOST', 'It is lost.', { cause: both }),
    7,
  );
  expect(diagnostic!.error).toEqual({ name: 'CodedError', message: 'It is lost.', code: 'LOST' });
  const lost = { name: 'Error', code: 'ECONNRESET', syscall: 'read' };
  // The string `text` among the aggregate's errors is dropped, as it is no object to take facts
  // from.
  expect(diagnostic!.details!.causes!.slice(0, 2)).toEqual([
    { name: 'AggregateError', errors: [lost] },
    lost,
  ]);
  // One aggregate and four times the endless error make up the limit of five.
  expect(diagnostic!.details!.causes).toHaveLength(5);
  expect(createTransportFailureDiagnostic(new Error('no code'), 7)).toBeUndefined();
  expect(createTransportFailureDiagnostic({ code: 'LOST' }, 7)!.error).toEqual({
    name: 'ModelTransportError',
    message: 'LOST',
    code: 'LOST',
  });
});

test('a run tells its newest failure, and none of another run', () => {
  const failed = (id: string, ...codes: readonly string[]): AssistantMessage => ({
    id,
    role: 'assistant',
    content: [],
    metadata: {
      diagnostics: codes.map((code) => {
        const failure = createTransportFailureDiagnostic({ code, message: code, status: 402 }, 7)!;
        // `BROKEN` loses its name and message, so it can't be told and the search must go back to
        // `SECOND`.
        return code === 'BROKEN' ? { ...failure, error: { code } } : failure;
      }),
    },
  });
  const messages = [failed('a', 'FIRST'), failed('b', 'SECOND', 'BROKEN'), failed('c', 'OTHER')];
  // Message `c` is the newest of all but belongs to another run, so its failure must not be told
  // for `run`.
  const events = messages.map(
    (message) =>
      ({
        type: 'message.appended',
        runId: message.id === 'c' ? 'other' : 'run',
        message,
      }) as ChatLogRow,
  );
  expect(transportFailureOfRun({ events, messages, runId: 'run' })).toEqual({
    code: 'SECOND',
    message: 'SECOND',
    status: 402,
  });
  expect(transportFailureOfRun({ events, messages, runId: 'none' })).toBeUndefined();
});
