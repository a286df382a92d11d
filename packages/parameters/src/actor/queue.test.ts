/*
 * Checks the rules of the request queue and the choice of the next step as plain functions,
 * without starting an actor. Each test spreads a few fields over an idle context, calls submit,
 * cancel or nextStep, and compares the returned step. Steps hold only the context fields that
 * change, so a test with several requests merges each step before the next call.
 */
import { expect, test } from 'vitest';
import type { ParameterOperation, ParameterRequest } from '../changes/request.ts';
import type { ParameterSetContext, QueuedRequest } from './context.ts';
import { cancel, submit } from './queue.ts';
import { nextStep, type NextStep } from './routing.ts';

/**
 * The cast is needed because only the fields that each case would otherwise lack are given.
 */
const idle = { pending: [], closing: false } as unknown as ParameterSetContext;
/**
 * Mirrors what submit stores for a request that replaces nothing: its own base.
 */
const queued = (request: ParameterRequest): QueuedRequest => ({ request, base: request.base });

/** An edit of the field /w in the group "a"; its value names it. */
function edit(requestId: string, others: Partial<ParameterRequest> = {}): ParameterRequest {
  // All edits share one group and pointer unless a case says otherwise, so by default a later one
  // competes with an earlier one.
  const operation = { kind: 'native-value', group: 'a', pointer: '/w', value: requestId } as const;
  return { requestId, operation, pressure: 'transient', ...others };
}
/**
 * The editor may stay undefined, and then it never stands in the way of a replacement.
 */
const seen = (value: number, editor?: string) => ({ base: { pointer: '/w', value, editor } });
/**
 * The cast lets a case change the kind alone, which leaves behind fields that the new kind may not
 * have.
 */
const other = (requestId: string, operation: Partial<ParameterOperation>) =>
  edit(requestId, {
    operation: { ...edit(requestId).operation, ...operation } as ParameterOperation,
  });
const final = { pressure: 'final' } as const;

// In the first row, edit 2 displaces 1 and inherits its base, then 3 displaces 2 and inherits the
// same base, so the value there is 1, not 3.
test.for<
  [
    what: string,
    arriving: ParameterRequest[],
    waiting: string[],
    cancelled: string[],
    base?: unknown,
  ]
>([
  [
    'a row of edits leaves the last one, which begins where the first did',
    [edit('1', seen(1)), edit('2', seen(2)), edit('3', { ...seen(3), ...final })],
    ['3'],
    ['1', '2'],
    seen(1).base,
  ],
  [
    'it keeps the place of the first',
    [edit('1'), other('2', { pointer: '/x' }), edit('3')],
    ['3', '2'],
    ['1'],
  ],
  [
    'a final edit is replaced by a final one only',
    [edit('1', final), edit('2'), edit('3', final)],
    ['1', '3'],
    ['2'],
  ],
  ['another group has fields of its own', [edit('1'), other('2', { group: 'b' })], ['1', '2'], []],
  [
    'no edit moves before a reset',
    [edit('1'), other('2', { kind: 'reset-group' }), edit('3')],
    ['1', '2', '3'],
    [],
  ],
  [
    'editors replace only their own edits',
    [edit('1', seen(1, 'x')), edit('2', { ...seen(1, 'y'), ...final })],
    ['1', '2'],
    [],
  ],
])('%s', ([, arriving, waiting, cancelled, base]) => {
  let context = idle;
  const reports: unknown[] = [];
  for (const request of arriving) {
    const step = submit(context, request);
    context = { ...context, ...step.context };
    reports.push(...(step.reports ?? []));
  }
  expect(context.pending.map(({ request }) => request.requestId)).toEqual(waiting);
  // Compares all reports, so an unexpected refusal fails the test too.
  expect(reports).toEqual(cancelled.map((requestId) => ({ type: 'cancelled', requestId })));
  if (base) expect(context.pending[0]?.base).toEqual(base);
});

/**
 * Fills the queue to its limit of 256 with pointers /0 to /255, none of which displaces another.
 * An edit of /w then finds no room, while one of /7 takes the place of request 7.
 */
const full = Array.from({ length: 256 }, (_, index) =>
  queued(other(`${index}`, { pointer: `/${index}` })),
);
const indeterminate = { status: 'indeterminate', requestId: '0', code: '', message: '' } as const;

test.for<
  [what: string, context: Partial<ParameterSetContext>, request: unknown, code: string | undefined]
>([
  ['the request in hand, delivered again', { active: queued(edit('1')) }, edit('1'), undefined],
  [
    'its id with another content',
    { active: queued(edit('1')) },
    edit('1', final),
    'REQUEST_ID_COLLISION',
  ],
  ['no request', {}, { requestId: '1', operation: { kind: 'melt' } }, 'INVALID_REQUEST'],
  ['a request with code in it', {}, { ...edit('1'), run: () => undefined }, 'INVALID_REQUEST'],
  ['a request too many', { pending: full }, edit('x'), 'BUSY'],
  ['a later edit of a waiting one', { pending: full }, other('x', { pointer: '/7' }), undefined],
  ['a request to an actor that closes', { closing: true }, edit('1'), 'BUSY'],
  ['a request after an unclear write', { outcome: indeterminate }, edit('1'), 'BUSY'],
])('answers %s', ([, context, request, code]) => {
  const { reports = [] } = submit({ ...idle, ...context }, request);
  // An accepted edit may still report the one it displaced, so only refusals are compared.
  const refusals = reports.filter(({ type }) => type === 'command-rejected');
  expect(refusals).toMatchObject(code ? [{ outcome: { status: 'rejected', code } }] : []);
});

test('withdraws what waits, and nothing else', () => {
  const context = { ...idle, active: queued(edit('1')), pending: [queued(edit('2'))] };
  expect(cancel(context, '2')).toEqual({
    context: { pending: [] },
    reports: [{ type: 'cancelled', requestId: '2' }],
  });
  // The request in hand runs on: neither the context changes nor is anything reported.
  expect(cancel(context, '1')).toEqual({});
  const message = 'No matching parameter operation is pending.';
  const outcome = { status: 'rejected', requestId: '3', code: 'UNKNOWN_REQUEST', message };
  expect(cancel(context, '3')).toEqual({ reports: [{ type: 'command-rejected', outcome }] });
});

const active = queued(edit('1'));
const pending = [queued(edit('2'))];
const trouble = (code: 'WATCH_RESET' | 'WATCH_CLOSED') => ({ diagnostic: { code, message: '' } });

// The rows follow the order of the checks in nextStep. Each of the first eight also sets a
// condition that ranks lower, so moving a check up or down makes a row fail.
test.for<[context: Partial<ParameterSetContext>, step: NextStep]>([
  [{ active, outcome: indeterminate, closing: true }, 'settled'],
  [{ outcome: indeterminate, closing: true }, 'uncertain'],
  [{ closing: true, active, ...trouble('WATCH_CLOSED') }, 'closed'],
  [{ ...trouble('WATCH_RESET'), refresh: 'record', active }, 'rearm'],
  [{ ...trouble('WATCH_CLOSED'), refresh: 'record', active }, 'disconnected'],
  [{ refresh: 'manifest', active, pending }, 'loading'],
  [{ refresh: 'record', active, pending }, 'refreshing'],
  [{ active, pending }, 'planning'],
  [{ pending }, 'dequeue'],
  [{}, 'ready'],
])('with %j comes: %s', ([context, step]) => {
  expect(nextStep({ ...idle, ...context })).toBe(step);
});
