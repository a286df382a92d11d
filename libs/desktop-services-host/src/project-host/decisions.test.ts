/*
 * Checks the decisions about a project host from two sides. A table plays fixed sequences of
 * events and compares the effects and the last phase, put as one line of words, with what is
 * expected. A random run stands in for the surroundings: effects leave reports in a pool, which
 * come back in any order among new events until a last shutdown brings all to rest.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import {
  decide,
  initialProjectHost,
  type ProjectHostEffect,
  type ProjectHostEvent,
  type ProjectHostState,
} from './decisions.ts';

/**
 * Without a generation, a connect never counts among the released attachments, so during a drain
 * it keeps the host as a newer one would.
 */
const connect = (connectionId: string, gen: number | null = null) =>
  ({ type: 'connect', connectionId, gen }) as const;
const release = (requestId: string, gen: number | null = null) =>
  ({ type: 'release', requestId, gen }) as const;
const shutdown = (requestId: string) => ({ type: 'shutdown', requestId }) as const;
/**
 * The default fits the first open, since the incarnation goes from 0 to 1.
 */
const opened = (incarnation = 1) => ({ type: 'opened', incarnation }) as const;
const drained = (drain = 1) => ({ type: 'drained', drain }) as const;
const closed = (incarnation = 1, message: string | null = null) =>
  ({ type: 'closed', incarnation, message }) as const;
const failed = (message: string, incarnation = 1) =>
  ({ type: 'failed', incarnation, message }) as const;

/** Each effect in a few words: "serve a", "stale r1". */
function play(events: readonly ProjectHostEvent[]) {
  let state: ProjectHostState = initialProjectHost;
  const done: string[] = [];
  for (const event of events) {
    const decision = decide(state, event);
    state = decision.state;
    done.push(...decision.effects.map(wordsOf));
  }
  return `${done.join(', ')} -> ${state.phase}`;
}

function wordsOf(effect: ProjectHostEffect): string {
  // The words follow the order in which decide writes the properties, so { type: 'serve',
  // connectionId: 'a' } gives "serve a". Reordering them there breaks the expected texts.
  if (effect.type !== 'released') return Object.values(effect).join(' ');
  const { outcome, requestId, message } = effect;
  return `${outcome} ${requestId}${message === null ? '' : ` (${message})`}`;
}

/**
 * The held connect is replayed on opening and raises the state's generation to 1, so a release of
 * generation 1 isn't stale afterwards.
 */
const serving = [connect('a', 1), opened()];
const closing = [...serving, release('r', 1), drained()];

// Some rows send late reports on purpose. Where a newer attachment comes during a drain, the first
// drained() finds the host serving again and does nothing; release s then starts drain 2, so
// drained(1) doesn't match and the host stays draining.
test.for<[behaviour: string, events: ProjectHostEvent[], outcome: string]>([
  [
    'opens for the first connection and serves what waited',
    [connect('a'), connect('b'), opened()],
    'open 1, serve a, serve b -> serving',
  ],
  [
    'closes a released host once it is drained',
    [...closing, closed()],
    'open 1, serve a, drain 1, close 1, closed r -> closed',
  ],
  [
    'keeps a host that a newer attachment has reached before the release',
    [...serving, connect('b', 2), release('r', 1)],
    'open 1, serve a, serve b, stale r -> serving',
  ],
  [
    'serves a page of the released attachments while the host drains',
    [...serving, release('r', 1), connect('b', 1)],
    'open 1, serve a, drain 1, serve b -> draining',
  ],
  [
    'keeps the host for a newer attachment that comes while it drains',
    [...serving, release('r', 1), connect('b', 2), drained(), release('s', 2), drained(1)],
    'open 1, serve a, drain 1, stale r, serve b, drain 2 -> draining',
  ],
  [
    'opens anew for a connection that comes while the host closes',
    [...closing, connect('b', 2), closed(), opened(1), opened(2)],
    'open 1, serve a, drain 1, close 1, closed r, open 2, serve b -> serving',
  ],
  [
    'answers releases that came while it opened or closed',
    [connect('a', 1), release('r', 1), opened(), drained(), release('s', 1), closed()],
    'open 1, serve a, drain 1, close 1, closed r, stale s -> closed',
  ],
  [
    'tells what a close could not release',
    [...closing, closed(1, 'locked')],
    'open 1, serve a, drain 1, close 1, failed r (locked) -> closed',
  ],
  [
    'refuses what waits for a host that does not open',
    [connect('a'), release('r'), failed('broken'), connect('b')],
    'open 1, refuse a, failed r (broken), open 2 -> opening',
  ],
  [
    'ends for good with a shutdown',
    [...closing, connect('b', 2), release('s', 2), shutdown('x'), connect('c', 3), closed()],
    'open 1, serve a, drain 1, close 1, refuse b, stale s, refuse c, closed r, closed x -> closed',
  ],
  [
    'drains before a shutdown closes it',
    [...serving, shutdown('x'), connect('b', 9), drained(), closed(), connect('c')],
    'open 1, serve a, drain 1, refuse b, close 1, closed x, refuse c -> closed',
  ],
  [
    'closes what is still opening when it is shut down',
    [connect('a'), shutdown('x'), opened(), closed()],
    'open 1, refuse a, close 1, closed x -> closed',
  ],
  [
    'answers everybody after a fault',
    [...serving, release('r', 1), { type: 'fault' }, drained(), connect('b')],
    'open 1, serve a, drain 1, failed r (projectHost fault), open 2 -> opening',
  ],
])('%s', ([, events, outcome]) => {
  expect(play(events)).toBe(outcome);
});

test('serves or refuses each connection once and answers each request once, in any order of events', () => {
  for (let seed = 1; seed <= 2000; seed += 1) {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    const asked: string[] = [];
    // Holds one entry for each answer, so an answer given twice shows up as well as a missing one.
    const settled: string[] = [];
    /** What the effects will report, sooner or later, some of it too late to matter. */
    const reports: ProjectHostEvent[] = [];
    let state = initialProjectHost;

    const send = (event: ProjectHostEvent): void => {
      // The prefixes c, r and x with the step keep the ids of connections and requests apart in
      // the one list.
      if ('connectionId' in event) asked.push(event.connectionId);
      if ('requestId' in event) asked.push(event.requestId);
      const decision = decide(state, event);
      state = decision.state;
      for (const effect of decision.effects) {
        if (effect.type === 'open') {
          const { incarnation } = effect;
          // Listing opened twice lets two of three opens succeed on average.
          reports.push(pick([opened(incarnation), opened(incarnation), failed('no', incarnation)]));
        }
        if (effect.type === 'drain') reports.push(drained(effect.drain));
        if (effect.type === 'close') reports.push(closed(effect.incarnation, pick([null, 'no'])));
        if (effect.type === 'serve' || effect.type === 'refuse') settled.push(effect.connectionId);
        if (effect.type === 'released') settled.push(effect.requestId);
      }
    };
    // Taking a report out at random lets it arrive late, such as after a fault has already closed
    // its incarnation.
    const report = () => send(reports.splice(random(reports.length), 1)[0]!);

    for (let step = 0; step < 40; step += 1) {
      const gen = pick([null, 1, 2, 3]);
      const kind = random(100);
      // With no report waiting, these rolls fall through to a connect.
      if (kind < 45 && reports.length > 0) report();
      else if (kind < 75) send(connect(`c${step}`, gen));
      else if (kind < 96) send(release(`r${step}`, gen));
      else send(kind < 98 ? { type: 'fault' } : shutdown(`x${step}`));
    }
    // From here nothing opens any more, and held connects are refused.
    send(shutdown('last'));
    // A report can add another, as drained leads to a close, so the length is read anew each time.
    while (reports.length > 0) report();
    // Sorting drops the order of the answers, which may differ from that of the questions.
    expect(settled.toSorted(), `seed ${seed}`).toEqual(asked.toSorted());
    expect(state.phase).toBe('closed');
  }
});
