/*
 * Checks the order in which decide consults its sources: an earlier answer, the chat's mode, what
 * the whole chat was allowed, and last the person. A fake approver supplies the answers, and its
 * recorded recall calls reveal the approval key. The wording of the prompt and the queue of a gate
 * are tested here too.
 */
import type { Approve } from '@zorlen/chat';
import { CodedError } from '@zorlen/core';
import { expect, test, vi } from 'vitest';
import { decide, shellApprovalPrompt, type ShellApprovalPayload } from './decide.ts';
import { createGate } from './gate.ts';

const payload: ShellApprovalPayload = {
  shell: 'bash',
  command: 'npm test',
  cwd: '',
  access: { read: [], write: [], domains: [], reason: 'To try it.' },
};

type Outcome = 'approved' | 'denied' | 'cancelled';

/**
 * An Error as the answer is thrown when the person is asked. The earlier outcome is recalled
 * whatever the key is.
 */
function person(answer: Outcome | Error, earlier?: Outcome) {
  const recall = vi.fn<Approve['recall']>(async () =>
    earlier ? { payload: {}, resolution: { interruptId: 'e', outcome: earlier } } : undefined,
  );
  const ask = async () => {
    if (answer instanceof Error) throw answer;
    return { interruptId: 'i', outcome: answer };
  };
  return { approve: Object.assign(ask, { recall }), recall };
}

/**
 * One domain is enough to need approval. With the empty lists of the payload, "ask" mode would end
 * in "not-needed" before anybody is asked.
 */
const outside = { ...payload, access: { ...payload.access, domains: ['example.com'] } };

/**
 * Only an error with this code becomes a decision; decide throws others on.
 */
const gone = new CodedError('APPROVAL_UNAVAILABLE', 'Nobody is there.');

// The columns are mode, answer now, earlier answer and decision. A missing mode counts as "ask".
// With "bypass" a person who would deny is never asked, yet a recalled denial still wins, as it is
// looked up before the mode.
test.each([
  ['ask', 'approved', undefined, { status: 'approved', approvedBy: 'person', mode: 'ask' }],
  ['ask', 'denied', undefined, { status: 'access-denied' }],
  ['ask', 'cancelled', undefined, { status: 'cancelled' }],
  ['ask', gone, undefined, { status: 'approval-unavailable' }],
  [undefined, 'denied', undefined, { status: 'access-denied' }],
  ['bypass', 'denied', undefined, { status: 'approved', approvedBy: 'bypass', mode: 'bypass' }],
  ['bypass', 'approved', 'denied', { status: 'access-denied' }],
  ['ask', 'denied', 'approved', { status: 'approved', approvedBy: 'person', mode: 'ask' }],
] as const)('in mode %s, with %s now and %s before', async (mode, now, earlier, decision) => {
  const { approve } = person(now, earlier);
  const permissionModeOf = async () => mode;
  expect(await decide({ runId: 'r', approve }, outside, { permissionModeOf })).toEqual(decision);
});

test('asks for nothing that stays in the project or was allowed to the whole chat', async () => {
  const { approve } = person('denied');
  const isAllowedInChat = (runId: string, { domains }: { readonly domains: readonly string[] }) =>
    runId === 'r' && domains.every((name) => name === 'example.com');
  const decided = (asked: ShellApprovalPayload, runId = 'r') =>
    decide({ runId, approve }, asked, { isAllowedInChat });
  expect(await decided(payload, 'other')).toEqual({ status: 'not-needed' });
  const allowed = { status: 'approved', approvedBy: 'person', mode: 'ask' };
  expect(await decided(outside)).toEqual(allowed);
  expect(await decided(outside, 'other')).toEqual({ status: 'access-denied' });
  // The allowance of the chat would cover this request, but the recalled denial comes first.
  const denied = person('approved', 'denied');
  const again = decide({ runId: 'r', approve: denied.approve }, outside, { isAllowedInChat });
  expect(await again).toEqual({ status: 'access-denied' });
});

test('an answer holds for the same action, however the agent words its reason', async () => {
  const { approve, recall } = person('approved');
  // The key is recalled before anything else is decided, so it can be read here even for a payload
  // that needs no approval.
  const keyOf = async (change: Partial<ShellApprovalPayload>) => {
    await decide({ runId: 'r', approve }, { ...payload, ...change });
    return recall.mock.lastCall![0];
  };
  const { access } = payload;
  const key = await keyOf({});
  expect(await keyOf({ access: { ...access, reason: 'Again.' } })).toBe(key);
  // Even a trailing space makes another command, so an answer to one isn't reused for the other.
  for (const change of [
    { command: 'npm test ' },
    { cwd: 'a' },
    { access: { ...access, read: ['/data'] } },
    { access: { ...access, domains: ['example.com'] } },
  ]) {
    expect(await keyOf(change)).not.toBe(key);
  }
  expect(await decide({ runId: 'r' }, outside)).toEqual({ status: 'approval-unavailable' });
});

test('the question names the command and what it opens', () => {
  expect(shellApprovalPrompt(payload)).toBe(
    'Run Bash in the project folder:\nnpm test\nThe agent says: To try it.',
  );
  const access = { read: ['/a', '/b'], write: ['/c'], domains: ['d.com'], reason: 'Why.' };
  // Access lists that are empty get no line, as the prompt above shows; these have one each.
  expect(shellApprovalPrompt({ ...payload, cwd: 'x', access })).toBe(
    'Run Bash in x:\nnpm test\nRead: /a, /b\nWrite: /c\nNetwork: d.com\nThe agent says: Why.',
  );
});

test('a gate lets in who came first, and forgets who gave up', async () => {
  const gate = createGate(1);
  const signal = new AbortController().signal;
  const leave = await gate.enter(signal);
  const givesUp = new AbortController();
  const second = gate.enter(givesUp.signal);
  const third = gate.enter(signal);
  // The second gives up while it still waits, so the place that is left next goes to the third.
  givesUp.abort();
  expect(await second).toBeUndefined();
  leave!();
  expect(await third).toBeTypeOf('function');
});
