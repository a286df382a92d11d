/*
 * Feeds events to the pure `decide` function and checks its effects against a small model, without
 * timers or processes. `play` holds the current state beside that model: the running host, the
 * unanswered requests and the hosts that were asked to quiesce. Its `take` decides one event,
 * applies the effects to the model and asserts on the way. A seeded random test runs long mixes of
 * events through it, and two tests play fixed sequences.
 */
import assert from 'node:assert/strict';
import { createRandom } from '@zorlen/core/testing';
import { describe, test } from 'vitest';
import { admitsConnections, decide, initialQuitState } from './quit-decisions.ts';
import type { QuiesceOutcome, QuitEvent, RecoverOutcome } from './quit-decisions.ts';

/** Plays the hosts and everybody who waits, and checks what must hold in any order of events. */
function play() {
  let state = initialQuitState;
  let forks = 0;
  let running: number | null = null;
  let requests = 0;
  const unanswered = new Set<string>();
  const outcomes = new Map<string, QuiesceOutcome | RecoverOutcome>();
  const finishing = new Set<number>(); // the hosts that were asked to quiesce

  const take = (event: QuitEvent) => {
    const decision = decide(state, event);
    const { host } = state;
    state = decision.state;
    for (const effect of decision.effects) {
      if (effect.type === 'quiesce-host') finishing.add(host!);
      // The next fork needs this: after a recovery the state knows no host, and `connect` asserts
      // that none runs.
      if (effect.type === 'end-host') running = null;
      if (effect.type !== 'answer') continue;
      const { requestId, outcome } = effect;
      // `delete` gives false for an id that was already answered, so a second answer fails here.
      assert.equal(unanswered.delete(requestId), true, `${requestId} is answered again`);
      outcomes.set(requestId, outcome);
      if (outcome.status === 'recovered') assert.equal(admitsConnections(state), true);
    }
  };
  const request = (type: 'quiesce' | 'recover', attemptId: string) => {
    const requestId = `${type} ${++requests}`;
    unanswered.add(requestId);
    take({ type, requestId, attemptId });
    // A reader, not a status, because the answer may come with a later event. Until then it gives
    // undefined.
    return () => outcomes.get(requestId)?.status;
  };
  return {
    unanswered,
    take,
    quiesce: (attemptId: string) => request('quiesce', attemptId),
    recover: (attemptId: string) => request('recover', attemptId),
    expire() {
      for (const requestId of unanswered) take({ type: 'late', requestId });
    },
    exit(host: number) {
      if (host === running) running = null;
      take({ type: 'exited', host });
    },
    connect() {
      if (!admitsConnections(state)) return false;
      if (state.host === null) {
        assert.equal(running, null, 'a second host runs');
        running = ++forks;
        take({ type: 'forked', host: running });
      }
      // Numbers aren't reused, so a host that was once asked to quiesce stays barred.
      assert.equal(finishing.has(state.host!), false, 'a host that finishes gets a connection');
      return true;
    },
  };
}

type Stage = ReturnType<typeof play>;

describe('in any order of events', () => {
  const attempts = ['one', 'two', 'three'];
  const happen: readonly ((stage: Stage, any: <Item>(items: readonly Item[]) => Item) => void)[] = [
    (stage) => stage.connect(),
    (stage) => stage.connect(),
    (stage, any) => stage.take({ type: 'review', attemptId: any(attempts) }),
    (stage, any) => stage.quiesce(any(attempts)),
    (stage, any) => stage.quiesce(any(attempts)),
    (stage, any) => stage.recover(any(attempts)),
    (stage, any) => stage.exit(any([1, 2, 3, 4, 5, 6])),
    (stage) => stage.take({ type: 'quiesced', outcome: { status: 'quiesced' } }),
    (stage, any) => {
      // With nobody waiting the pick is undefined, and the default sends a late event for an id
      // that no request has.
      const [requestId = 'answered'] = [any([...stage.unanswered])];
      stage.take({ type: 'late', requestId });
    },
  ];

  test('every wish is answered once, and no connection goes to a host that finishes', () => {
    for (let seed = 1; seed <= 3000; seed += 1) {
      const stage = play();
      const random = createRandom(seed);
      const any = <Item>(items: readonly Item[]) => items[random(items.length)]!;
      for (let step = 0; step < 40; step += 1) any(happen)(stage, any);
      // Both ways must answer whoever still waits: seed 1 lets each request run late, seed 2
      // disposes.
      if (seed % 2) stage.expire();
      else stage.take({ type: 'dispose' });
      assert.equal(stage.unanswered.size, 0, `seed ${seed}`);
      if (seed % 2 === 0) assert.equal(stage.connect(), false);
    }
  });
});

test('a quit is cancelled and begun again while the host still finishes', () => {
  const stage = play();
  stage.connect();
  stage.take({ type: 'review', attemptId: 'one' });
  const first = stage.quiesce('one');
  stage.expire();
  assert.equal(first(), 'timeout');
  const back = stage.recover('one');
  // The new review replaces 'one', so the recovery that waits for it is refused once the host
  // settles, and the quit goes on as 'two'.
  stage.take({ type: 'review', attemptId: 'two' });
  const second = stage.quiesce('two');
  stage.take({ type: 'quiesced', outcome: { status: 'quiesced' } });
  assert.deepEqual([back(), second()], ['refused', 'quiesced']);
  assert.equal(stage.connect(), false);
  assert.equal(stage.recover('two')(), 'recovered');
  assert.equal(stage.connect(), true);
});

test('a review holds only for the host that it asked', () => {
  const stage = play();
  stage.connect();
  stage.take({ type: 'review', attemptId: 'one' });
  stage.exit(1);
  assert.equal(stage.connect(), false);
  // The review noted host 1, but none runs now. A new review notes null, which matches, and the
  // quit finds no host to quiesce.
  assert.equal(stage.quiesce('one')(), 'streaming-unknown');
  stage.take({ type: 'review', attemptId: 'two' });
  assert.equal(stage.quiesce('two')(), 'no-utility');
});
