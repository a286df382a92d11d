/*
 * Checks the rules by which sessions are lent to turns. Most tests feed events to poolAfter, which
 * takes a state and an event and returns the next state with its effects, so no process or clock
 * is needed. One test drives SessionPool itself, with a session that can't be opened. The last
 * plays random events and checks that each turn ends exactly once.
 */
import { CodedError } from '@zorlen/core';
import { expect, test } from 'vitest';
import {
  emptyPool,
  poolAfter,
  SessionPool,
  type Acquire,
  type PoolEffect,
  type PoolEvent,
  type PoolState,
} from './pool.ts';
import type { LentTurn } from './session/actor.ts';

/**
 * At most two sessions, and access that must last 100 beyond the start of a turn.
 */
const limits = { limit: 2, renewalMargin: 100 };
const ok = { ok: true, stopReason: 'end_turn' } as const;

/**
 * The key equals the chat id unless a test overrides it, and the request id doubles as the thing
 * lent, so effects are easy to compare.
 */
const acquire = (chatId: string, requestId: string, more: Partial<Acquire<string>> = {}) => ({
  type: 'acquire' as const,
  acquire: { key: chatId, chatId, cwd: '/p', lend: requestId, requestId, at: 0, ...more },
});
const ended = (key: string, requestId: string, resting = true) =>
  ({ type: 'turnEnded', key, requestId, outcome: ok, resting }) as const;

/** What the pool does after these events, the last one's effects alone. */
function after(...events: readonly PoolEvent<string>[]) {
  let state: PoolState<string> = emptyPool;
  let effects: readonly PoolEffect<string>[] = [];
  // State carries over from event to event, while effects are overwritten, which leaves those of
  // the last event.
  for (const event of events) ({ state, effects } = poolAfter(state, event, limits));
  const types = effects.map((effect) => effect.type);
  return { state, effects, types, statusOf: (key: string) => state.slots.get(key)?.status };
}

const opened = (key: string) => ({ type: 'opened', key }) as const;
const exited = (key: string) => ({ type: 'adapterExited', key }) as const;
/**
 * Brings session "a" to rest: asked for, opened, and its first turn ended.
 */
const rested = [acquire('a', '1'), opened('a'), ended('a', '1')];

test('lends an open session to the next turn, unless it works elsewhere or its access ends', () => {
  expect(after(...rested, acquire('a', '2')).types).toEqual(['stopIdle', 'lend']);
  // Each change rules out the open session. The first asks for another folder; the second starts
  // at 950 with access ending at 1000, and the 50 left are less than the margin of 100.
  for (const change of [{ cwd: '/q' }, { at: 950 }]) {
    const first = acquire('a', '1', { capabilityExpiresAt: 1000 });
    const events = [first, opened('a'), ended('a', '1'), acquire('a', '2', change)];
    expect(after(...events).types).toEqual(['stopIdle', 'close']);
    // The new session is spawned once the old adapter has exited, not while it is closing.
    expect(after(...events, exited('a')).types).toEqual(['stopIdle', 'spawn']);
  }
});

test('refuses a second turn of a chat, and cancels one that waits for a closing session', () => {
  // The second turn has another key but the same chat, which is what counts.
  const live = after(acquire('a', '1'), acquire('a', '2', { key: 'a:other' }));
  expect(live.effects).toMatchObject([{ type: 'refused', failure: { code: 'CHAT_RUN_LIVE' } }]);
  const waiting = [...rested, acquire('a', '2', { cwd: '/q' })];
  const cancelled = after(...waiting, { type: 'cancel', requestId: '2' });
  expect(cancelled.effects).toMatchObject([{ type: 'turnSettled', requestId: '2' }]);
  // Cancelling ends the waiting turn at once, but the session still has to finish closing.
  expect(cancelled.statusOf('a')).toBe('closing');
});

test('a session that can’t be opened fails its turn, and leaves the chat free for the next one', async () => {
  const pool = new SessionPool({
    ...limits,
    idleTimeout: 1000,
    openSession() {
      throw new CodedError('EXTERNAL_AGENT_UNAVAILABLE', 'Try again in a moment.');
    },
  });
  // The second round would be refused as a live run if the first failure had left its turn behind.
  for (const requestId of ['1', '2']) {
    // The lent turn can be empty, because no session opens that could use it.
    const turn = { ...acquire('a', requestId).acquire, lend: {} as LentTurn };
    expect(await pool.run(turn)).toMatchObject({
      ok: false,
      failure: { code: 'EXTERNAL_AGENT_UNAVAILABLE', message: 'Try again in a moment.' },
    });
  }
});

test('closes what rested longest when there are too many, and a chat once its sessions are gone', () => {
  // Three sessions come to rest in the order a, b, c. With a limit of two, "a" has rested longest
  // and has to go.
  const three = ['a', 'b', 'c'].flatMap((key) => [acquire(key, key), opened(key), ended(key, key)]);
  const full = after(...three);
  expect([full.statusOf('a'), full.statusOf('b'), full.statusOf('c')]).toEqual([
    'closing',
    'resting',
    'resting',
  ]);
  const close = { type: 'closeChat', requestId: 'x', chatId: 'b' } as const;
  expect(after(...three, close).types).toEqual(['stopIdle', 'close']);
  // The chat counts as closed when its adapter has exited, not when closing begins.
  expect(after(...three, close, exited('b')).types).toEqual(['stopIdle', 'chatClosed']);
});

test('in any order of events each turn ends once', () => {
  let seed = 7;
  // A seeded generator repeats the same events in each run, so a failure can be replayed. The
  // first call multiplies 7 to 337_897, and below 4 that gives 1, the key "b". The products stay
  // within exact integers.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  for (let round = 0; round < 300; round += 1) {
    let state: PoolState<string> = emptyPool;
    const asked: string[] = [];
    const settled: string[] = [];
    const take = (event: PoolEvent<string>) => {
      const next = poolAfter(state, event, limits);
      state = next.state;
      for (const effect of next.effects) {
        // A refused turn has ended too, so both effects count.
        if (effect.type === 'turnSettled' || effect.type === 'refused') {
          settled.push(effect.requestId);
        }
      }
    };
    for (let step = 0; step < 40; step += 1) {
      const key = 'abcd'[random(4)]!;
      const requestId = `${step}`;
      // May name a turn that has already ended or that belongs to another key, so late and
      // misdirected events are covered as well.
      const any = asked.length > 0 ? asked[random(asked.length)]! : '-';
      // The choices are functions, so that a turn is noted as asked just when its acquire event is
      // really chosen.
      const choices: (() => PoolEvent<string>)[] = [
        () => {
          asked.push(requestId);
          // Two possible folders make some turns unable to use the open session, which brings in
          // closing and waiting.
          return acquire(key, requestId, { cwd: `/${random(2)}` });
        },
        () => opened(key),
        () => ended(key, any, random(2) === 0),
        () => exited(key),
        () => ({ type: 'cancel', requestId: any }),
        () => ({ type: 'idleExpired', key }),
      ];
      take(choices[random(choices.length)]!());
    }
    // An exit may let a waiting turn spawn a session again, so the exits are repeated until no
    // slot is left.
    while (state.slots.size > 0) for (const key of state.slots.keys()) take(exited(key));
    // Comparing sorted lists finds a turn that never ended as well as one that ended twice.
    expect(settled.toSorted()).toEqual(asked.toSorted());
    expect(state.order).toEqual([]);
  }
});
