/*
 * Checks how the end of an operation is classified, how warnings are summed up and how records are
 * joined with the host's facts. The table calls outcomeOf directly; most later tests drive a new
 * observer under fake timers while subscribers collect what it emits. Those subscriptions are
 * needed, because without a listener for records or late records an attempt isn't even created.
 */
import type { KernelIssue } from '@zorlen/types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OperationFacts } from '../../contracts/operation-facts.ts';
import { OperationAbortedError, OperationTimeoutError } from '../../contracts/operation-errors.ts';
import { RuntimeTerminatedError } from '../runtime-terminated-error.ts';
import {
  ClientOperationObserver,
  type LateOperationRecord,
  type OperationBegin,
} from './operation-observer.ts';
import { outcomeOf, type OperationOutcome, type SettleReason } from './operation-outcome.ts';
import { adaptationsOf, type ClientOperationRecord } from './operation-record.ts';

const issue = (severity: KernelIssue['severity'], code: string) =>
  ({ message: '', type: 'kernel', severity, code }) as KernelIssue;
/**
 * Success is false even where the table expects 'succeeded': with warnings alone, the severity of
 * the issues decides.
 */
const result = (...issues: KernelIssue[]): SettleReason => ({
  type: 'result',
  result: { success: false, issues },
});
const exceeded = {
  limit: 'host.utility.resident',
  unit: 'By',
  maximum: 100,
  demand: { kind: 'measured', value: 120 },
  origin: 'host-option',
};
/**
 * The tail of stderr is here to be left out: the expected outcome below keeps the phase and the
 * exit code only.
 */
const exit = { cause: 'host-exit', phase: 'session', exitCode: 9, stderrTail: 'secret' } as const;
const exitOutcome = {
  type: 'terminated',
  close: 'host-exit',
  detail: { phase: 'session', exitCode: 9 },
} as const;

// Each row holds a title, a reason and the outcome expected of it. A limit of unknown origin is
// dropped while the rest of the exit stays. An error without a special meaning is told by its
// name, and a thrown string as 'UNKNOWN', so that its text doesn't get into the outcome.
test.each<[string, SettleReason, OperationOutcome]>([
  ['only warnings', result(issue('warning', 'RUNTIME')), { type: 'succeeded' }],
  [
    'an error among warnings',
    result(issue('warning', 'RUNTIME'), issue('error', 'GEOMETRY_INVALID')),
    { type: 'issue', code: 'GEOMETRY_INVALID' },
  ],
  [
    "the host's timeout",
    { type: 'abort-notice', code: 'OPERATION_TIMEOUT', phase: 'render' },
    { type: 'timed-out', phase: 'render' },
  ],
  [
    'another stop by the host',
    { type: 'abort-notice', code: 'OTHER', phase: 'render' },
    { type: 'cancelled' },
  ],
  [
    'a host that grew too large',
    { type: 'transport-closed', close: { ...exit, exceeded } },
    { ...exitOutcome, detail: { ...exitOutcome.detail, exceeded } as never },
  ],
  [
    'a limit that nobody knows',
    { type: 'transport-closed', close: { ...exit, exceeded: { ...exceeded, origin: 'moon' } } },
    exitOutcome,
  ],
  [
    'bytes that could not be taken',
    { type: 'materialise-failed', error: Object.assign(new Error(), { code: 'ENOMEM' }) },
    { type: 'discarded', code: 'ENOMEM' },
  ],
  ...(
    [
      [new OperationTimeoutError('describe', ''), { type: 'timed-out', phase: 'describe' }],
      [new OperationAbortedError(), { type: 'cancelled' }],
      [new RuntimeTerminatedError(), { type: 'abandoned', reason: 'terminated' }],
      [new RuntimeTerminatedError(exit), exitOutcome],
      [
        new RuntimeTerminatedError({ cause: 'operation-timeout' }),
        { type: 'terminated', close: 'operation-timeout' },
      ],
      [
        new RuntimeTerminatedError({ cause: 'wire-failure', error: 'x' }),
        { type: 'terminated', close: 'wire-failure' },
      ],
      [new TypeError('secret'), { type: 'failed', code: 'TypeError' }],
      ['secret', { type: 'failed', code: 'UNKNOWN' }],
    ] as const
  ).map(([error, outcome]): [string, SettleReason, OperationOutcome] => [
    `a rejection with ${String(error)}`,
    { type: 'rejected', error },
    outcome,
  ]),
])('%s', (_, reason, outcome) => {
  expect(outcomeOf(reason)).toEqual(outcome);
});

test('warnings that find no room are counted', () => {
  const issues = ['A', 'B', 'C', 'C', 'A'].map((code) => issue('warning', code));
  // With room for two, A and B are kept. Of the three warnings after them only two count as
  // dropped, for repeats aren't simply added up.
  expect(adaptationsOf(issues, 2)).toEqual({ adaptations: ['A', 'B'], adaptationsDropped: 2 });
});

const minute = 60_000;
/**
 * One field is enough, since the observer passes facts on without reading them.
 */
const facts = { execution: 5 } as OperationFacts;
let observer: ClientOperationObserver;
let records: ClientOperationRecord[];
let late: LateOperationRecord[];

beforeEach(() => {
  // The observer measures with performance.now and sweeps with a timer, so both have to follow the
  // same fake clock. It comes before the observer for that reason.
  vi.useFakeTimers();
  observer = new ClientOperationObserver('test');
  // Each attempt copies this flag when it begins. Left false, every record would go out at once as
  // 'not-observed' and none would wait for facts.
  observer.observing = true;
  records = [];
  late = [];
  observer.records.subscribe((record) => records.push(record));
  observer.lateRecords.subscribe((record) => late.push(record));
});
afterEach(() => {
  // Comes before the real timers return, so that a pending sweep is cancelled on the clock that
  // armed it.
  observer.dispose();
  vi.useRealTimers();
});

/**
 * Begins and settles in the same instant. The default reason is an answer, so while facts are
 * observed its record waits for them unless they came early.
 */
function settle(operationId: string, reason: SettleReason = result()): void {
  observer.settle(observer.begin({ operation: 'render', operationId }), reason);
}

test('facts are joined whether they come before or after the end', () => {
  observer.receiveFacts('early', facts);
  settle('early');
  settle('late');
  // Only 'early' is out, because its facts were already there; 'late' is held until its own
  // arrive.
  expect(records).toHaveLength(1);
  observer.receiveFacts('late', facts);
  expect(records).toMatchObject([
    { operationId: 'early', facts: 'joined', worker: facts },
    { operationId: 'late', facts: 'joined', worker: facts },
  ]);
});

test('a record waits for its facts, but not for ever and not with many others', () => {
  observer.receiveFacts('forgotten', facts);
  settle('first');
  // The sweep runs after 5010 ms and clears everything at least 5000 ms old: 'first' goes out
  // without facts, and the unused facts of 'forgotten' are thrown away.
  vi.advanceTimersByTime(minute);
  settle('forgotten');
  expect(records).toMatchObject([{ operationId: 'first', facts: 'missing-timeout' }]);
  // The clock stands still here, so only the limit of 64 pushes records out, oldest first. Of 1001
  // waiting records 937 have to go, which makes 938 with 'first'.
  for (let index = 0; index < 1000; index += 1) settle(`crowd:${index}`);
  expect(records[1]).toMatchObject({ operationId: 'forgotten', facts: 'missing-timeout' });
  expect(records.length).toBeGreaterThan(900);
});

test('no facts are awaited where none can come', () => {
  // Being superseded is no answer of the host, so the record goes out at once. The next one has an
  // answer, but began with observing off.
  settle('given up', { type: 'superseded' });
  observer.observing = false;
  settle('unobserved');
  expect(records).toMatchObject([{ facts: 'none' }, { facts: 'not-observed' }]);
});

test('an attempt settles once', () => {
  const attempt = observer.begin({ operation: 'export', operationId: 'x' });
  vi.advanceTimersByTime(30);
  observer.settle(attempt, { type: 'closed' });
  // Ignored, because the attempt is already marked as settled; the outcome and the duration of 30
  // come from the first reason.
  observer.settle(attempt, { type: 'superseded' });
  expect(records).toMatchObject([{ outcome: { type: 'abandoned' }, duration: 30 }]);
});

test('an answer to what was given up is told once, for ten minutes', () => {
  // A deadline counts as given up, so both are remembered for a late answer. 'done' has succeeded
  // and isn't.
  for (const id of ['a', 'b']) settle(id, { type: 'deadline', phase: 'render' });
  settle('done');
  vi.advanceTimersByTime(5 * minute);
  // The first answer removes 'a' from what is remembered, so the second finds nothing.
  for (const id of ['a', 'a', 'done']) observer.terminal(id);
  // Now 11 minutes have passed since 'b' was given up, more than the window of 10, so its answer
  // is dropped silently.
  vi.advanceTimersByTime(6 * minute);
  observer.terminal('b');
  expect(late).toEqual([
    { operationId: 'a', operation: 'render', settledAs: 'timed-out', after: 5 * minute },
  ]);
});

test('without listeners nothing is recorded', () => {
  const deaf = new ClientOperationObserver('test');
  const begins: OperationBegin[] = [];
  // A listener for begins alone doesn't count: the begin is emitted, yet no attempt comes back.
  deaf.begins.subscribe((begin) => begins.push(begin));
  expect(deaf.begin({ operation: 'describe', operationId: 'x' })).toBeUndefined();
  expect(begins).toEqual([{ operation: 'describe', operationId: 'x' }]);
});
