/*
 * Folds made-up logs into a ledger and checks both what the ledger then says and which row the
 * gate would let in next. Many cases write on top of an earlier ledger, so that epochs and
 * attempts go on from there. Folding is lenient where the gate is strict: a second admission or a
 * conflicting settlement is noted as an anomaly, while the gate answers it with a code. The end
 * covers pages read by cursor, which may be folded, stale, refused or a reason to start over.
 */
import { expect, test } from 'vitest';
import { foldChatLedger, foldPhysicalChatLedger } from './fold.ts';
import { admits, answers, appends, enters, says, settles, write } from './fixtures/rows.ts';
import { gateCode, isRepeatSettlement } from './gate.ts';
import { emptyChatLedger, type ChatLedger } from './ledger.ts';
import { canResume, chatRunState, lifecycleCondition } from './legality.ts';
import type { ChatReadAnswer } from './reads.ts';
import { foldReadAnswer } from './read-answer.ts';
import type { ChatLogRow, RowBody } from './rows.ts';
import { abandonedTurnOf } from './whose-words.ts';

const run = (ledger: ChatLedger, runId = 'run-1') => ledger.runs.get(runId)!;
const anomalies = (ledger: ChatLedger) => ledger.anomalies.map(({ kind }) => kind);
/**
 * The row is written on top of the ledger to get its numbers, but judged against the ledger as it
 * was before. Undefined means that nothing stands against the row.
 */
const gate = (ledger: ChatLedger, body: RowBody, runId = 'run-1') =>
  gateCode(ledger, write([body], { ledger, runId }).rows[0]!);

test('numbers the rows of a term and the attempts of a run', () => {
  const started = write([admits('m1'), enters('running'), enters('failed')]);
  expect(started.rows.map(({ sequence, epoch, attempt }) => [sequence, epoch, attempt])).toEqual([
    [0, 1, 1],
    [1, 1, 1],
    [2, 1, 1],
  ]);
  // A new leader epoch starts again at sequence 0, with epoch 2. Running after a failure opens
  // attempt 2, while the settlement row carries the attempt it closes, 1, and so must leave
  // attempt 2 open.
  const resumed = write([enters('running'), settles('run-1', 1)], {
    ledger: started.ledger,
    leaderEpoch: 'B',
  });
  expect(resumed.rows.map(({ sequence, epoch, attempt }) => [sequence, epoch, attempt])).toEqual([
    [0, 2, 2],
    [1, 2, 1],
  ]);
  expect(run(resumed.ledger)).toMatchObject({ attempt: 2, appendState: 'open' });
  expect(anomalies(resumed.ledger)).toEqual([]);
});

test('folding the same rows again changes nothing but the place in the log', () => {
  const { rows, ledger } = write([admits('m1'), enters('running')], { commandId: 'c1' });
  // The semantic fold knows these rows and leaves even the cursor at 2. The physical one counts
  // them again as places in the log: 2 + 2 = 4.
  expect(foldChatLedger(ledger, rows)).toEqual(ledger);
  expect(foldPhysicalChatLedger(ledger, rows).position.cursor).toBe(4);
  expect(ledger.applied.get('c1')).toEqual({ cursor: 0, runId: 'run-1', attempt: 1 });
});

test('leaves the given ledger as it was, and shares the runs that no row touches', () => {
  const first = write([admits('m1'), enters('completed')]).ledger;
  const before = structuredClone(first);
  const second = write([admits('m2')], { ledger: first, runId: 'run-2' }).ledger;
  expect(first).toEqual(before);
  expect(run(second)).toBe(run(first));
});

test('notes rows that are out of order, and folds them all the same', () => {
  const [a0, a1, a2] = write([appends(says('1')), appends(says('2')), appends(says('3'))]).rows;
  const of = (row: ChatLogRow | undefined, change: object) => ({ ...row, ...change });
  const noEpoch = { epoch: undefined };
  // A new term needs an epoch above the highest so far: after 1, a 3 passes although 2 was
  // skipped, while 1 or none at all is out of order. Where no row has had an epoch, a new term
  // without one passes.
  for (const [rows, expected] of [
    [[a1, a2], ['order']], // a term that begins in the middle
    [[a0, of(a0, { leaderEpoch: 'B', epoch: 2 }), a1], ['order']], // back to an old term
    [[a0, of(a0, { leaderEpoch: 'B', epoch: 1 })], ['order']],
    [[a0, of(a0, { leaderEpoch: 'B', ...noEpoch })], ['order']],
    [[a0, of(a0, { leaderEpoch: 'B', epoch: 3 })], []],
    [[of(a0, noEpoch), of(a0, { leaderEpoch: 'B', ...noEpoch })], []],
  ] as const) {
    const ledger = foldChatLedger(emptyChatLedger, rows);
    expect(anomalies(ledger)).toEqual(expected);
    expect(ledger.position.cursor).toBe(rows.length);
  }
});

test('keeps a chat whose history a newer version wrote from being run', () => {
  const [row] = write([appends(says('m1'))]).rows;
  // The type of the row is known but its message can't be read as one, which is taken for the work
  // of a newer version.
  const opaque = foldChatLedger(emptyChatLedger, [{ ...row, message: 'sung' }]);
  expect(opaque).toMatchObject({ historyIntact: false, newerHistory: true });
  expect(run(opaque).opaque).toBe(true);
  // A string isn't a row at all: the history is no longer intact, but no newer version is blamed,
  // and the cursor doesn't move.
  const broken = foldChatLedger(emptyChatLedger, ['no row']);
  expect(broken).toMatchObject({
    historyIntact: false,
    newerHistory: false,
    position: { cursor: 0 },
  });
});

test('a second admission changes nothing of the run', () => {
  const { ledger } = write([admits('m1'), enters('running')]);
  const again = write([admits('m9')], { ledger }).ledger;
  expect(anomalies(again)).toEqual(['order']);
  expect(run(again)).toEqual(run(ledger));
  expect(gate(ledger, admits('m9'))).toBe('RUN_ID_TAKEN');
});

test('keeps the failure of a run until it goes on', () => {
  const detail = { code: 'MODEL_STREAM_STALLED', message: 'Silence.' };
  const failed = write([admits('m1'), { type: 'run.lifecycle', state: 'failed', detail }]).ledger;
  expect(run(failed).failure).toEqual(detail);
  expect(failed.lastTerminal).toMatchObject({ runId: 'run-1', outcome: 'failed', failure: detail });
  expect(run(write([enters('running')], { ledger: failed }).ledger)).not.toHaveProperty('failure');
});

test('an attempt is settled once, also when its settlement comes first', () => {
  // The settlement alone makes the entry of the run. The admission then opens attempt 1, which is
  // settled already and must not go back to open.
  const early = write([settles('run-1', 1)]).ledger;
  expect(run(write([admits('m1')], { ledger: early }).ledger).appendState).toBe('settled');

  const { ledger } = write([admits('m1'), enters('failed'), settles('run-1', 1)]);
  // Same attempt and same content, but a new row. The gate has no objection, and
  // isRepeatSettlement tells it from a first settlement.
  const repeated = write([settles('run-1', 1)], { ledger }).rows[0]!;
  expect(gateCode(ledger, repeated)).toBeUndefined();
  expect(isRepeatSettlement(ledger, repeated)).toBe(true);
  expect(gate(ledger, settles('run-1', 1, 'Other.'))).toBe('SETTLEMENT_CONFLICT');
  const conflict = write([settles('run-1', 1, 'Other.')], { ledger }).ledger;
  expect(anomalies(conflict)).toEqual(['conflict']);
  expect(run(conflict).settlements).toHaveLength(1);
});

test('the attempt of an outside agent outlives its questions, that of our own ends with them', () => {
  for (const [kind, attempt, condition] of [
    ['external', 1, 'open'],
    ['qiv', 2, 'ended'],
  ] as const) {
    const paused = write([admits('m1', kind), enters('running'), enters('paused')]).ledger;
    expect(lifecycleCondition(run(paused))).toBe(condition);
    // An outside agent goes on with attempt 1 after the pause. For our own the pause ended attempt
    // 1, so running opens attempt 2.
    expect(run(write([enters('running')], { ledger: paused }).ledger).attempt).toBe(attempt);
  }
});

// What may follow, by how the run stands: the states in this order.
const states = ['running', 'paused', 'completed', 'failed', 'cancelled'] as const;
// A settlement may come while the attempt is still open: then the run can't enter running, yet may
// still pause or end. Once an attempt has ended and is settled, a paused run may still fail or be
// cancelled, a cancelled one can only be resumed, and a completed one is final.
test.each([
  ['unadmitted', [], []],
  ['open', [admits('m1'), enters('running')], states],
  ['ended', [admits('m1'), enters('failed')], ['running', 'failed', 'cancelled']],
  ['settled-open', [admits('m1'), settles('run-1', 1)], states.slice(1)],
  [
    'paused-reopenable',
    [admits('m1'), enters('paused'), settles('run-1', 1)],
    ['running', 'failed', 'cancelled'],
  ],
  ['reopenable', [admits('m1'), enters('cancelled'), settles('run-1', 1)], ['running']],
  ['settled', [admits('m1'), enters('completed'), settles('run-1', 1)], []],
] as const)('a run that is %s', (condition, bodies, allowed) => {
  const { ledger } = write(bodies);
  expect(lifecycleCondition(ledger.runs.get('run-1'))).toBe(condition);
  // Each state is tried on its own against the same ledger. The filter keeps the order of the
  // list, so the allowed states have to be given in that order too.
  expect(states.filter((state) => gate(ledger, enters(state)) === undefined)).toEqual(allowed);
  expect(gate(ledger, admits('m1'))).toBe(condition === 'unadmitted' ? undefined : 'RUN_ID_TAKEN');
});

test('one run at a time, and completed ones stay so', () => {
  const running = write([admits('m1'), enters('running')]).ledger;
  expect(gate(running, admits('m2'), 'run-2')).toBe('CHAT_RUN_LIVE');
  expect(chatRunState(running)).toBe('running');
  const ended = write([enters('completed')], { ledger: running }).ledger;
  // Completion is enough to let the next run in; the settlement of the first isn't waited for.
  expect(gate(ended, admits('m2'), 'run-2')).toBeUndefined();
  expect(chatRunState(ended)).toBe('terminal');
  expect(canResume(run(ended))).toBe(false);
});

test('an interrupt is pending until it is answered, once', () => {
  const request = { kind: 'approval', prompt: 'May I?' };
  const asks: RowBody = {
    type: 'interrupt.recorded',
    interruptId: 'i1',
    phase: 'requested',
    reason: 'May I?',
    payload: request,
  };
  const answer: RowBody = {
    ...asks,
    phase: 'resolved',
    payload: { outcome: 'approved', optionId: 'once', response: { note: 'ok' } },
  };
  const asked = write([admits('m1'), enters('running'), asks]).ledger;
  expect([...run(asked).pendingInterrupts]).toEqual([['i1', request]]);
  const answered = write([answer], { ledger: asked }).ledger;
  expect(run(answered)).toMatchObject({
    pendingInterrupts: new Map(),
    lastResolution: { interruptId: 'i1', outcome: 'approved', payload: { note: 'ok' } },
  });
  expect(gate(answered, answer)).toBe('INTERRUPT_ALREADY_RESOLVED');
  // Asking again under the same id makes the interrupt pending once more, so the same answer is
  // let in.
  expect(gate(write([asks], { ledger: answered }).ledger, answer)).toBeUndefined();
});

test('holds back paid calls until the older ones are settled', () => {
  const call = (attemptId: string, purpose = 'generation'): RowBody => ({
    type: 'model.invocation-prepared',
    attemptId,
    purpose,
    modelId: 'm',
  });
  // Asks the gate to look at paid calls too, an option that the plain helper above leaves out.
  const held = (ledger: ChatLedger, body: RowBody, runId: string) =>
    gateCode(ledger, write([body], { ledger, runId }).rows[0]!, { invocations: true });
  const first = write([admits('m1'), enters('running'), call('1:1:0', 'title')]).ledger;
  expect(held(first, call('1:1:1'), 'run-1')).toBeUndefined(); // a title is nobody's generation
  // The run fails with its generation still unsettled, so that call holds back the next one.
  const open = write([call('1:1:1'), enters('failed')], { ledger: first }).ledger;
  expect(held(open, call('1:1:2'), 'run-1')).toBe('INVOCATION_UNRESOLVED');
  const next = write([admits('m2')], { ledger: open, runId: 'run-2' }).ledger;
  // The block reaches across runs: 1:1:1 belongs to run-1, but holds back the call of run-2.
  expect(held(next, call('2:1:0'), 'run-2')).toBe('INVOCATION_UNRESOLVED');
  const settled = (attemptId: string): RowBody => ({
    type: 'model.invocation-settled',
    attemptId,
    status: 'voided',
  });
  const free = write([settled('1:1:0'), settled('1:1:1')], { ledger: next }).ledger;
  expect(held(free, call('2:1:0'), 'run-2')).toBeUndefined();

  const shown = { ...answers('a1'), metadata: { qivInternal: { kind: 'x', attemptId: '1:1:1' } } };
  expect(run(open).openInvocation).toBe('1:1:1');
  // An answer that names the attempt in its mark closes the open invocation, although no
  // settlement was written. Showing and settling are separate.
  const after = write([appends(shown)], { ledger: open }).ledger;
  expect(run(after)).not.toHaveProperty('openInvocation');
});

test('knows whose turn has joined the history', () => {
  const started = write([admits('m1'), enters('running')]).ledger;
  expect(run(started)).toMatchObject({ turnId: 'm1', committed: false });
  const external = { kind: 'external-agent', acpPromptedRequestId: 'run-1:7' };
  for (const [body, expected] of [
    [
      {
        type: 'turn.history-projection-committed',
        retainedMessageIds: [],
        message: says('m1'),
        context: {},
      },
      { committed: true },
    ],
    [appends(abandonedTurnOf(says('m1'))), { committed: true, kind: 'qiv' }],
    [
      appends({ ...says('m1'), metadata: { qivInternal: external } }),
      { committed: true, kind: 'external', externalPrompted: true },
    ],
  ] as const) {
    // All three bodies are built from the message m1, whose id is the turn id that the admission
    // gave the run.
    expect(run(write([body], { ledger: started }).ledger)).toMatchObject(expected);
  }
});

test('a page folds what it reads, and notices when the log is another one', () => {
  const { rows, ledger } = write([admits('m1'), enters('running')]);
  const sourceHealth = { historyIntact: true, newerHistory: false, quarantined: false };
  // Without an end cursor the page reaches the end of the log. A larger one stands for a log with
  // more rows behind the page.
  const batch = (
    cursor: number,
    events: readonly ChatLogRow[],
    endCursor = cursor + events.length,
  ) =>
    ({
      status: 'batch',
      chatId: 'chat',
      cursor,
      nextCursor: cursor + events.length,
      endCursor,
      events,
      sourceHealth,
      sourceGeneration: 'g1',
    }) satisfies ChatReadAnswer;
  const first = foldReadAnswer(emptyChatLedger, batch(0, rows));
  if (first.kind !== 'folded') throw new Error(first.kind);
  expect(first.semanticRowIndices).toEqual([0, 1]);
  expect(first.ledger.runs).toEqual(ledger.runs);
  expect(first.ledger.position).toMatchObject({ cursor: 2, sourceGeneration: 'g1' });

  // The same rows at new places: none of them counts as new, but the cursor moves from 2 to 4.
  const repeated = foldReadAnswer(first.ledger, batch(2, rows));
  expect(repeated).toMatchObject({ semanticRowIndices: [], ledger: { position: { cursor: 4 } } });
  // The reader stands at 2. A log that ends at 1 is shorter than what was read, so the reader
  // starts over. If the log is long enough, a page from before 2 is merely stale, and so is one
  // whose next cursor is 3 without a row to account for it. Another source generation means
  // another log, and resets as well.
  for (const [answer, expected] of [
    [batch(1, []), { kind: 'reset', reason: 'clamped' }],
    [batch(1, [], 5), { kind: 'stale' }],
    [batch(0, rows), { kind: 'stale' }],
    [{ ...batch(2, []), nextCursor: 3, endCursor: 3 }, { kind: 'stale' }],
    [
      { ...batch(2, []), sourceGeneration: 'g2' },
      { kind: 'reset', reason: 'identity-mismatch' },
    ],
    [
      { status: 'refused', chatId: 'chat', reason: 'cursor-ahead' },
      { kind: 'reset', reason: 'cursor-ahead' },
    ],
    [
      { status: 'refused', chatId: 'chat', reason: 'owner-fenced' },
      { kind: 'refused', reason: 'owner-fenced' },
    ],
  ] as const) {
    expect(foldReadAnswer(first.ledger, answer)).toEqual(expected);
  }
  // A page without rows still brings the health of its source into the ledger.
  const unhealthy = { ...batch(2, []), sourceHealth: { ...sourceHealth, historyIntact: false } };
  expect(foldReadAnswer(first.ledger, unhealthy)).toMatchObject({
    ledger: { historyIntact: false },
  });
});
