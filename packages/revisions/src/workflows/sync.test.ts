/*
 * Plays events into the sync machine and compares what it asks for in return, with no remote, Git
 * or clock involved. play starts from a fresh machine, feeds it the events in order and turns the
 * effects into short words, so a test reads as a list of steps, waits and facts. The helpers above
 * it build the events, with the outcome where nothing is left to do as their default. As the same
 * events lead to the same state, tests replay a longer list to see what one more event does. The
 * last test uses seeded random orders instead.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { CutAnswer } from './facts.ts';
import {
  decideSync,
  openSync,
  syncFacetOf,
  type SyncEffect,
  type SyncMachineEvent,
} from './sync.ts';

/**
 * Without a feed the machine has to ask the remote itself from time to time, which is where the
 * waits of 60000 come from. Tests of a feed set hasFeed to true.
 */
const connected = {
  type: 'remoteConnected',
  name: 'backup',
  automaticPush: true,
  hasFeed: false,
} as const;
const stands = { type: 'branchChanged', checkoutId: 'live', branch: 'main' } as const;
const saved = { type: 'revisionMinted', checkoutId: 'live', trigger: 'save' } as CutAnswer;
const done = (step: string, output: object) => ({ type: 'done', step, output }) as SyncMachineEvent;
const failed = (step: string, code: string, error = {}) =>
  ({ type: 'failed', step, reason: 'No.', code, error }) as SyncMachineEvent;
/**
 * Names the branches that the remote is ahead on. With none, the machine skips the cut and
 * followRemote and goes on to the records.
 */
const fetched = (...behind: readonly string[]) => done('fetchRemote', { behind });
const followed = (fields: object = {}) =>
  done('followRemote', {
    moved: [],
    merged: [],
    conflicted: [],
    held: [],
    changed: [],
    failed: [],
    ...fields,
  });
const taken = done('takeRecords', { hasFailed: false });
const pushed = (fields: object = {}) => done('pushOwed', { owed: [], hasMoved: false, ...fields });
const owed = { ref: 'refs/heads/main', reason: 'No.', recordedAt: 5 };
/**
 * The count has to match the cut being answered: the first that the machine asks for is sync-1,
 * the next sync-2.
 */
const cutAnswered = (count: number) =>
  ({ type: 'nothingToSave', requestId: `sync-${count}`, checkoutId: 'live' }) as CutAnswer;

/**
 * Gives the words of all effects from the first event on, but the state and facet of the end only.
 * That is why many tests look at the tail of told.
 */
function play(...events: readonly SyncMachineEvent[]) {
  let { state } = openSync();
  const told: string[] = [];
  for (const event of events) {
    const decision = decideSync(state, event);
    ({ state } = decision);
    told.push(...decision.effects.flatMap(wordsOf));
  }
  return { told, state, facet: syncFacetOf(state) };
}

/**
 * Changes of the facet are dropped here, as play returns the facet itself. A settled push also
 * names who asked, such as p backedUp.
 */
function wordsOf(effect: SyncEffect): string[] {
  if (effect.type === 'run') return [effect.step];
  if (effect.type === 'wait') return [`wait ${effect.milliseconds}`];
  const { fact } = effect;
  if (fact.type === 'facetChanged') return [];
  return [fact.type === 'pushSettled' ? `${fact.pushId} ${fact.outcome}` : fact.type];
}

/**
 * Brings the machine to rest with all backed up. It has told fetchRemote, conflictsChanged,
 * takeRecords, pushOwed and wait 60000 by then.
 */
const opened = [stands, connected, fetched(), taken, pushed()];

test('a save is pushed, and everything else is fetched first', () => {
  // The save adds a single pushOwed without a fetch before it, and the push that follows starts no
  // second wait.
  const { told, facet } = play(...opened, saved, pushed());
  expect(told).toEqual([
    'fetchRemote',
    'conflictsChanged',
    'takeRecords',
    'pushOwed',
    'wait 60000',
    'pushOwed',
  ]);
  expect(facet).toMatchObject({ state: 'backedUp', pendingCount: 0 });
});

test('files are saved before others take their place, again where somebody edits them', () => {
  // The first followRemote reports main as changed meanwhile, so the files are cut again, as
  // sync-2, before it is tried once more.
  const again = [cutAnswered(1), followed({ changed: ['main'] }), cutAnswered(2)];
  const { told } = play(
    stands,
    connected,
    fetched('main'),
    ...again,
    followed({ merged: ['main'] }),
  );
  expect(told).toEqual([
    'fetchRemote',
    'conflictsChanged',
    'cut',
    'followRemote',
    'cut',
    'followRemote',
    'conflictsChanged',
    'takeRecords',
  ]);
});

test('a conflict keeps its branch back until it is decided, and an agent until it is done', () => {
  const apart = { owed: [owed] };
  const toBranch = [stands, connected, fetched('main'), cutAnswered(1)];
  const conflict = play(...toBranch, followed({ conflicted: ['main'] }), taken, pushed(apart));
  expect(conflict.facet).toMatchObject({ state: 'conflicted', conflictRef: 'refs/heads/main' });
  // The decision goes on from the state in conflict, so the words are those of this one event: the
  // remote is asked again at once.
  const decided = decideSync(conflict.state, { type: 'conflictResolved' });
  expect(decided.effects.flatMap(wordsOf)).toEqual(['fetchRemote']);

  const held = play(...toBranch, followed({ held: ['main'] }), taken, pushed(apart));
  // owedSince is the recordedAt of the owed entry, 5.
  expect(held.facet).toMatchObject({ state: 'queued', pendingCount: 1, owedSince: 5 });
  const freed = decideSync(held.state, { type: 'checkoutFreed' });
  expect(freed.effects.flatMap(wordsOf)).toEqual(['fetchRemote']);
  // Here the checkout is freed while followRemote still runs, so its answer that main is held is
  // out of date. The machine must remember that and fetch again after the records, and not wait.
  const justFreed = [...toBranch, { type: 'checkoutFreed' }, followed({ held: ['main'] })] as const;
  expect(play(...justFreed, taken).told.at(-1)).toBe('fetchRemote');
});

test('what others have sent is asked for within a minute, however often the person saves', () => {
  const events = [...opened, saved, pushed(), saved, pushed()];
  // The wait begins after the first push and is not begun anew by the two saves. Otherwise
  // somebody who saves often would never hear of the others.
  expect(play(...events).told.slice(-3)).toEqual(['wait 60000', 'pushOwed', 'pushOwed']);
  // The event has to name the wait that ended, so it is read from the state that the same events
  // lead to.
  const { wait } = play(...events).state;
  expect(play(...events, { type: 'waited', wait }).told.at(-1)).toBe('fetchRemote');
});

test('what waits for an agent is asked for again within a minute, however often the person saves', () => {
  const left = [fetched('main'), cutAnswered(1), followed({ held: ['main'] }), taken, pushed()];
  const moved = { type: 'remoteMoved', generation: 1, refs: [] } as const;
  // Eight failures in a row would bring retryAfter to its longest pause: 5000 * 2 ** 7 is 640000,
  // cut down to 300000. The fetch that works afterwards has to bring the wait back to 60000.
  const failures = Array.from({ length: 8 }, () => [
    failed('fetchRemote', 'REMOTE_UNAVAILABLE'),
    pushed(),
    moved, // long before the next try is due
  ]);
  // Runs once without earlier failures and once with them, and expects the same ending.
  for (const before of [[], failures.flat()]) {
    const events = [stands, connected, ...before, ...left, saved, pushed(), saved, pushed()];
    const { told, state } = play(...events);
    expect(told.slice(-4)).toEqual(['pushOwed', 'wait 60000', 'pushOwed', 'pushOwed']);
    const { wait } = state;
    expect(play(...events, { type: 'waited', wait }).told.at(-1)).toBe('fetchRemote');
  }
});

test('what fails is tried again, and a remote that refuses is left alone for a while', () => {
  const offline = play(stands, connected, failed('fetchRemote', 'REMOTE_UNAVAILABLE'));
  expect(offline.told).toEqual(['fetchRemote', 'wait 5000', 'pushOwed']); // which tells what is owed
  const refusal = { reason: 'Sign in.', code: 'REMOTE_UNAUTHENTICATED' };
  // The second save comes during the pause. It must not push, so wait 300000 stays the last word
  // told.
  const refused = [...opened, saved, pushed({ owed: [owed], refusal }), saved];
  expect(play(...refused)).toMatchObject({
    facet: { state: 'failed', reason: 'signIn', error: 'Sign in.' },
  });
  expect(play(...refused).told.slice(-2)).toEqual(['pushOwed', 'wait 300000']);
  const { wait } = play(...refused).state;
  // Once the pause is over the remote is asked first, and the push comes after that.
  const again = [...refused, { type: 'waited', wait } as const];
  expect(play(...again).told.at(-1)).toBe('fetchRemote');
  expect(play(...again, fetched(), taken).facet.error).toBe('Sign in.'); // until a push has worked
  expect(play(...again, fetched(), taken, pushed()).facet.state).toBe('backedUp');
  // A retry by hand doesn't wait for the pause to end.
  expect(play(...refused, { type: 'retry' }).told.at(-1)).toBe('fetchRemote');
  // A time that the remote names itself goes before the usual pauses, even one as short as 7
  // milliseconds.
  const limit = { ...refusal, code: 'REMOTE_RATE_LIMITED', error: { retryAfterMilliseconds: 7 } };
  expect(play(...opened, saved, pushed({ refusal: limit }), saved).told.at(-1)).toBe('wait 7');
  const full = { ...refusal, code: 'REMOTE_TOO_LARGE', error: { paths: ['scan'] } };
  expect(play(...opened, saved, pushed({ refusal: full })).told).toContain('quotaRefused');
});

test('a save that reaches the remote again has it looked at, too', () => {
  const refusal = { reason: 'No.', code: 'REMOTE_UNAVAILABLE' };
  const failedLook = failed('fetchRemote', refusal.code);
  const offline = [
    ...opened,
    { type: 'remoteMoved', generation: 1, refs: [] },
    failedLook,
  ] as const;
  // hasTaken says that the remote did take something, so it can be reached again. That is the cue
  // for a fetch before the running wait is over.
  const took = pushed({ hasTaken: true });
  for (const events of [
    [...offline, saved],
    [...offline, saved, pushed({ refusal }), saved],
  ]) {
    expect(play(...events, took).told.slice(-2)).toEqual(['pushOwed', 'fetchRemote']);
    expect(play(...events, took, fetched(), taken, pushed()).facet.state).toBe('backedUp');
    // If that fetch fails as well, the wait is 10000 and not the first 5000: the push that worked
    // hasn't set the count back.
    const gone = play(...events, took, failedLook);
    expect(gone.told.slice(-2)).toEqual(['fetchRemote', 'wait 10000']);
  }
  // Where nothing was owed, nobody has asked the remote.
  expect(play(...offline, saved, pushed()).told.at(-1)).toBe('pushOwed');
});

test('a remote that takes long to fail gets its pauses all the same', () => {
  const refusal = { reason: 'No.', code: 'REMOTE_UNAVAILABLE' };
  const events: SyncMachineEvent[] = [...opened, saved];
  const waits: string[] = [];
  // Each round ends the current wait while a step is still running, and only then lets that step
  // fail. The pauses have to grow all the same.
  for (let count = 0; count < 6; count += 1) {
    const { wait } = play(...events).state;
    events.push({ type: 'waited', wait }); // the last wait ends while the remote is asked
    const isPush = play(...events).state.activity.type === 'pushing';
    events.push(isPush ? pushed({ refusal }) : failed('fetchRemote', refusal.code));
    const { told, state } = play(...events);
    // Only rounds that end idle are noted. A failed fetch is followed by a push, so six rounds
    // leave three waits.
    if (state.activity.type === 'idle') waits.push(told.at(-1)!);
  }
  expect(waits).toEqual(['wait 5000', 'wait 10000', 'wait 20000']);
});

test('what can’t be taken over is told until it can, and everything else goes on', () => {
  const behind = [stands, connected, fetched('main', 'side'), cutAnswered(1)];
  const reason = 'The disk is full.';
  // One branch fails and the other is merged in the same answer. The push must still happen, and
  // the facet keeps the reason for side.
  const trouble = followed({ failed: [{ branch: 'side', reason }], merged: ['main'] });
  const { facet, told } = play(...behind, trouble, taken, pushed());
  expect(told).toContain('pushOwed');
  expect(facet).toMatchObject({ state: 'queued', error: expect.stringContaining(reason) });
  const broken = [...opened, { type: 'remoteMoved', generation: 1, refs: [] } as const];
  const unread = failed('fetchRemote', 'DISK_FULL');
  // The save that follows must not hide the failure.
  expect(play(...broken, unread, saved).facet).toMatchObject({ state: 'failed', error: 'No.' });
});

test('a backup without some large files says which, and is asked again', () => {
  const largeFilesLeft = { remote: 'example.com', paths: ['scan.stl'], computer: 'ada-laptop' };
  // With a feed there is usually no wait after a push. The large files that are left bring one
  // back, so that the remote is asked again in a minute.
  const telling = [stands, { ...connected, hasFeed: true }, fetched(), taken, pushed()];
  const { facet, told } = play(...telling, saved, pushed({ largeFilesLeft }));
  expect(facet).toMatchObject({
    state: 'queued',
    reason: 'largeFiles',
    error: 'example.com takes no large files. The new scan.stl is only on ada-laptop.',
  });
  expect(told.at(-1)).toBe('wait 60000');
});

test('a remote that no longer tells what moves there is asked instead', () => {
  const telling = { ...connected, hasFeed: true };
  // Hides the shared list of the same name: this one has a feed, so it ends with pushOwed and no
  // wait.
  const opened = [stands, telling, fetched(), taken, pushed()];
  expect(play(...opened).told.at(-1)).toBe('pushOwed');
  // The refusal turns the feed off for the machine: it fetches at once, and from then on waits
  // 60000 between looks.
  const refusal = { type: 'remoteRefused', code: 'REMOTE_FORBIDDEN', message: 'No.' } as const;
  const { told } = play(...opened, refusal, fetched(), taken, pushed());
  expect(told.at(-1)).toBe('wait 60000');
});

test('another device was faster: its changes come first, and whoever waits is answered then', () => {
  const now = { type: 'syncNow', pushId: 'p' } as const;
  // The push finds that the remote has moved, so it is fetched and pushed again. p gets its answer
  // after the second push, not after the first.
  const { told } = play(...opened, now, pushed({ hasMoved: true }), fetched(), taken, pushed());
  const again = ['fetchRemote', 'conflictsChanged', 'takeRecords', 'pushOwed', 'p backedUp'];
  // The slice leaves out the last effect, which comes after the answer.
  expect(told.slice(-7, -1)).toEqual(['pushOwed', ...again]);
  // With no remote connected the answer comes at once, as a failure.
  expect(play(now).told).toEqual(['p failed']);
  // The remote goes away while the push runs, and the push then ends normally. Both could answer
  // p, but only one may.
  const away = play(...opened, now, { type: 'remoteDisconnected' }, pushed());
  expect(away.told.filter((one) => one.startsWith('p '))).toHaveLength(1);
});

test.each([1, 2, 3, 4, 5])('in any order of events, whoever waits gets one answer (%i)', (seed) => {
  const random = createRandom(seed);
  let { state } = openSync();
  const answers = new Map<string, number>();
  let asked = 0;
  // What the machine has asked for and not yet been answered, steps and cuts alike.
  const running: string[] = [];
  const take = (event: SyncMachineEvent) => {
    const decision = decideSync(state, event);
    ({ state } = decision);
    for (const effect of decision.effects) {
      if (effect.type === 'run') running.push(effect.step);
      if (effect.type !== 'tell') continue;
      const { fact } = effect;
      if (fact.type === 'cut') running.push(`cut ${fact.requestId}`);
      if (fact.type === 'pushSettled')
        answers.set(fact.pushId, (answers.get(fact.pushId) ?? 0) + 1);
    }
    // Checked after each event, so a second step begun too early fails the test right where it
    // happens.
    expect(running.length).toBeLessThanOrEqual(1); // one thing at a time
  };
  // Half of the fetches find main behind. A followRemote ends in a conflict or asks for another
  // cut, and one push in three finds that the remote has moved.
  const outputs: Readonly<Record<string, () => SyncMachineEvent>> = {
    fetchRemote: () => fetched(...(random(2) ? ['main'] : [])),
    followRemote: () => followed(random(2) ? { conflicted: ['main'] } : { changed: ['main'] }),
    takeRecords: () => taken,
    pushOwed: () => pushed({ hasMoved: random(3) === 0, owed: random(3) === 0 ? [owed] : [] }),
  };
  // Answers what is running, if anything. For cut sync-3 the part after the hyphen, 3, goes back
  // as the count; one step in five fails instead.
  const proceed = () => {
    const step = running.shift();
    if (step === undefined) return;
    if (step.startsWith('cut ')) take(cutAnswered(Number(step.split('-')[1])));
    else take(random(5) === 0 ? failed(step, 'ENGINE_FAILED') : outputs[step]!());
  };
  // These may come at any moment, in the middle of a step as well. Each syncNow gets an ID of its
  // own, so answers can be counted by ID.
  const events: readonly (() => SyncMachineEvent)[] = [
    () => saved,
    () => connected,
    () => ({ type: 'remoteDisconnected' }),
    () => ({ type: 'retry' }),
    () => ({ type: 'waited', wait: state.wait }),
    () => ({ type: 'syncNow', pushId: `p${(asked += 1)}` }),
    () => ({ type: 'conflictResolved' }),
  ];
  take(stands);
  for (let turn = 0; turn < 2000; turn += 1) {
    // About half the turns let the running step end, and the others throw in an event.
    if (random(2)) proceed();
    else take(events[random(events.length)]!());
  }
  // What still runs is brought to its end first, as an answer may hang on it.
  while (running.length > 0) proceed();
  // No push was answered twice; the next check, that there are as many answers as questions, shows
  // that none was left out.
  expect([...answers.values()].every((count) => count === 1)).toBe(true);
  expect(answers.size).toBe(asked);
});
