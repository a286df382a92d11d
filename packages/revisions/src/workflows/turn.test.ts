/*
 * Plays events through the turn decisions and compares what they ask for and tell with one line of
 * words. `play` starts a turn, feeds each decided state into the next event and collects the
 * words, without running a step. Answers to cuts are functions, since the id they must carry is
 * known only once the cut has been asked for. A table checks fixed sequences, one test checks a
 * restart, and the last looks for what must hold in mixed orders.
 */
import { expect, test } from 'vitest';
import { decideTurn, openTurn, type TurnDecision, type TurnEvent } from './turn.ts';

const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
const done = (step: string, output: object = {}) => ({ type: 'done', step, output }) as TurnEvent;
const failed = (step: string) => ({ type: 'failed', step, reason: 'EIO' }) as TurnEvent;
const taken = done('takeCheckout', { checkoutId: 'live', branch: 'main', baseRevisionId: 'head' });
const ready = done('checkResult', { status: 'ready' });
/**
 * The names on the left must stand in the same order as the list, as the cast would hide a swap.
 */
const [completed, abandoned, acknowledge] = (
  ['turnCompleted', 'turnAbandoned', 'acknowledge'] as const
).map((type): TurnEvent => ({ type })) as [TurnEvent, TurnEvent, TurnEvent];

/** Answers the cut that was asked for last. */
const answer =
  (type: string, more: object = {}) =>
  (cutId: string): TurnEvent =>
    ({ type, requestId: cutId, checkoutId: 'live', trigger: 'turn', ...more }) as TurnEvent;
const saved = (revisionId: string) => answer('revisionMinted', { revisionId, branch: 'main' });
const nothing = answer('nothingToSave');
const lost = answer('casLost');

type Played = TurnEvent | ReturnType<typeof answer>;

function play({ isAdopted = false }, ...events: readonly Played[]) {
  const told: string[] = [];
  let cutId = '';
  const take = ({ state, effects }: TurnDecision) => {
    for (const effect of effects) {
      if (effect.type === 'run') told.push(effect.step);
      else if (effect.fact.type === 'cut') {
        // Only the last id is kept, so an answer goes to the newest cut. In the first case
        // `saved('b')` answers `base` and `saved('r')` answers `result`.
        cutId = effect.fact.requestId!;
        told.push(effect.fact.turn!.turnCut);
      } else if (effect.fact.type === 'turnSettled') {
        const { type, revisionId = '-' } = effect.fact.announcement;
        told.push(`${type} ${revisionId}`);
      } else told.push(effect.fact.type);
    }
    return state;
  };
  let state = take(openTurn({ key, checkoutId: isAdopted ? 'live' : undefined, isAdopted }));
  for (const event of events) {
    state = take(decideTurn(state, typeof event === 'function' ? event(cutId) : event));
  }
  return told.join(', ');
}

const begun = 'takeCheckout, leaseWritten, base';
/**
 * Each entry holds a name, the events and the words expected. Where a save is lost, `findRecorded`
 * comes back without a result, a second `result` cut follows, and the next `lost` answers that
 * one.
 */
const cases: readonly (readonly [string, readonly Played[], string])[] = [
  [
    'is saved apart from what stood there',
    [taken, saved('b'), completed, ready, saved('r'), acknowledge, done('retireLease')],
    `${begun}, turnPlaced, checkResult, result, turnFinalized r, retireLease, turnRetired`,
  ],
  [
    'is saved as soon as it is placed when it is over by then',
    [completed, taken, nothing, ready, nothing],
    `${begun}, turnPlaced, checkResult, result, turnFinalized -`,
  ],
  [
    'tells what was saved before it when it is dropped meanwhile',
    [taken, abandoned, saved('b')],
    `${begun}, turnReleased b`,
  ],
  [
    'gives its files back when what stood there can’t be saved',
    [taken, answer('cutFailed', { reason: 'full' }), done('retireLease')],
    `${begun}, retireLease, turnRefused`,
  ],
  [
    'looks whether a lost save has arrived before it saves again',
    [taken, nothing, completed, ready, lost, done('findRecorded'), lost, failed('findRecorded')],
    `${begun}, turnPlaced, checkResult, result, findRecorded, result, findRecorded, result`,
  ],
  [
    'keeps its files when they can’t be saved, and can be completed again',
    [taken, nothing, completed, ready, answer('cutFailed', { reason: 'full' }), completed],
    `${begun}, turnPlaced, checkResult, result, turnCutRefused, checkResult`,
  ],
  [
    'in conflict is told so, also when it was dropped',
    [taken, nothing, completed, abandoned, done('checkResult', { status: 'conflicted' })],
    `${begun}, turnPlaced, checkResult, turnConflicted -`,
  ],
];
test.each(cases)('a turn %s', (_name, events, told) => {
  expect(play({}, ...events)).toBe(told);
});

test('what was saved before a restart isn’t saved again', () => {
  const found = done('findRecorded', { result: 'r' });
  expect(play({ isAdopted: true }, completed, found)).toBe('findRecorded, turnFinalized r');
  // The same words must come out whether the turn is completed before or after the record is
  // found.
  expect(play({ isAdopted: true }, found, completed)).toBe('findRecorded, turnFinalized r');
});

test('in any order of events, a turn settles once and is retired once', () => {
  let seed = 1;
  const oneOf = <Value>(values: readonly Value[]): Value => {
    // The fixed seed makes each run draw the same events, so a failure can be repeated. The first
    // draw is 48271, and 48271 % 3 = 1 picks the second of three values.
    seed = (seed * 48271) % 2147483647;
    return values[seed % values.length]!;
  };
  // The keys are words as `play` tells them. A value listed twice is drawn twice as often.
  const answers: Readonly<Record<string, readonly Played[]>> = {
    takeCheckout: [taken, taken, failed('takeCheckout')],
    checkResult: [ready, ready, failed('checkResult')],
    findRecorded: [done('findRecorded'), done('findRecorded', { result: 'x' })],
    retireLease: [done('retireLease'), failed('retireLease')],
    base: [saved('b'), nothing, lost, answer('cutFailed', { reason: 'full' })],
    result: [saved('r'), nothing, lost, answer('cutFailed', { reason: 'full' })],
  };
  let ends = 0;
  for (let round = 0; round < 500; round += 1) {
    const events: Played[] = [];
    let told = play({});
    let answered = 0;
    for (let count = 0; count < 30; count += 1) {
      // Takes the first word not yet answered: after one answer, `takeCheckout, leaseWritten,
      // base` gives `base`. This needs a replay to tell the earlier words again in the same order.
      const waiting = told.split(', ').filter((word) => word in answers)[answered];
      const isAnswer = waiting !== undefined && oneOf([true, true, false]);
      if (isAnswer) answered += 1;
      events.push(
        oneOf(isAnswer ? answers[waiting]! : [completed, completed, abandoned, acknowledge]),
      );
      told = play({}, ...events);
    }
    const settled = told.match(/turn(?:Finalized|Released|Conflicted)/g)?.length ?? 0;
    const over = told.match(/turnRetired|turnRefused/g)?.length ?? 0;
    expect([settled, over].every((times) => times <= 1)).toBe(true);
    ends += over;
  }
  // Rounds without an end pass the check above too, so this makes sure that enough turns got
  // there.
  expect(ends).toBeGreaterThan(400);
});
