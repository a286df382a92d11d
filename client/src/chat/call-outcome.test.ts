/*
 * Checks the line that people read for a call, by putting together two modules: outcomeOf picks a
 * verb's key, a note and a reason, and wordsOfCall turns that key into the words for the tool.
 * Verb and note are joined with ' … ', and an empty one leaves no mark. The three tables cover
 * results that came back, calls that were refused or broken off, and calls that had to ask first.
 */
import { expect, test } from 'vitest';
import { outcomeOf } from './call-outcome.ts';
import { wordsOfCall } from './tool-words.ts';

/**
 * Given without a capital or a full stop, which the expected reason has. The warning beside it in
 * the table must add nothing.
 */
const issue = { severity: 'error', message: 'thickness is not defined' };

// A command that ends with 2 did run, so it keeps the verb 'Ran' and tells the code in its note;
// its output isn't repeated as a reason.
test.each([
  ['evaluate_model', { success: true, status: 'ready', kernelIssues: [] }, 'Built', ''],
  [
    'evaluate_model',
    { success: true, status: 'error', kernelIssues: [issue, { severity: 'warning', message: '' }] },
    'Couldn’t build',
    'Thickness is not defined.',
  ],
  [
    'machine_action',
    { status: 'refused', code: 'MACHINE_BUSY', message: 'The machine prints.' },
    'Couldn’t use a machine:',
    'The machine prints.',
  ],
  ['grep', { success: false, message: 'No such folder' }, 'Couldn’t search for', 'No such folder.'],
  ['shell', { status: 'completed', exitCode: 0, output: '' }, 'Ran', ''],
  ['shell', { status: 'completed', exitCode: 2, output: 'no such file' }, 'Ran … ended with 2', ''],
  ['shell', { status: 'completed', signal: 'SIGKILL' }, 'Ran … ended early', ''],
])('of %s, which answers %o, people read “%s”', (tool, content, line, reason) => {
  // The agent may still be at work when a call has its result, so the outcome has to come from the
  // result even though isRunning is true.
  const outcome = outcomeOf({ content }, true);
  const { [outcome.verb]: verb } = wordsOfCall(tool, {});
  expect([verb, outcome.note].filter(Boolean).join(' … ')).toBe(line);
  expect(outcome.reason).toBe(reason);
});

test.each([
  [{ status: 'not-started', message: 'The person did not allow it.' }, 'Couldn’t run'],
  [{ status: 'stopped', signal: 'SIGTERM', output: '' }, 'Running … interrupted'],
  [{ errorCode: 'USER_INTERRUPTED', message: 'Interrupted by user.' }, 'Running … interrupted'],
  [{ errorCode: 'CLIENT_DISCONNECTED', message: 'Qiv stopped.' }, 'Running … interrupted'],
  [{ errorCode: 'CALL_POSTPONED', message: 'Not run yet.' }, 'Running … left for later'],
  [{}, 'Couldn’t run'],
])('of a command that was refused with %o, people read “%s”', (content, line) => {
  const { verb, note, reason } = outcomeOf({ content, isError: true }, true);
  const { [verb]: told } = wordsOfCall('shell', {});
  expect([told, note].filter(Boolean).join(' … ')).toBe(line);
  // A refusal without a message, as in the last row, must give an empty reason and not a lone full
  // stop.
  expect(reason).not.toBe('.');
});

test.each([
  [undefined, 'Running … asked you first'],
  ['approved', 'Asked to run … you allowed it'],
  ['denied', 'Couldn’t run … you didn’t allow it'],
])('of a command that asked first, and was %s, people read “%s”', (decision, line) => {
  // The content is the same for all three rows, so the decision alone makes the difference.
  const content = { errorCode: 'APPROVAL_PENDING', message: 'The run pauses.' };
  const { verb, note } = outcomeOf({ content, isError: true }, true, { decision });
  expect(`${wordsOfCall('shell', {})[verb]} … ${note}`).toBe(line);
});
