/*
 * Feeds short scripts of events to decideGrbl and compares the effects and the final state with
 * what is expected. Events are written as strings: eventOf builds the real events, wordsOf turns
 * effects back into words, and endOf sums up the state. The state that one decision returns goes
 * into the next, so the order of the strings matters. Two tables cover single stories and the
 * places where a zero was found, while the last test searches many orders of events for a broken
 * rule.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseGrblLine } from '../protocol/lines.ts';
import { decideGrbl } from './decide.ts';
import type { GrblEffect, GrblEvent } from './decision.ts';
import { isStopping, isTrusted, openingState, type GrblState, type Trust } from './state.ts';

const welcome = "Grbl 1.1h ['$' for help]";
const toUnlock = "[MSG:'$H'|'$X' to unlock]";
const moving = '<Run|MPos:1,0,0>';
/**
 * Hold:1 is still slowing down and Hold:0 stands still; the resets that the cases expect depend on
 * that difference.
 */
const slowing = '<Hold:1|MPos:2,0,0>';
const held = '<Hold:0|MPos:3,0,0>';
const idle = '<Idle|MPos:3,0,0>';
const locked = '<Alarm|MPos:3,0,0>';

/** A line of the controller, or what the driver tells: "halt", "late" once the last wait is over, "$H ok". */
function eventOf(text: string, { waits }: GrblState): GrblEvent {
  switch (text) {
    case 'halt':
    case 'reset':
    case 'home':
    case 'disconnected':
    case 'modesLost':
    case 'zeroFound':
      return { type: text };
    case 'late':
      // The number comes from the state before the event, so this wait is the current one and
      // decideGrbl acts on it. One less, as below, is ignored.
      return { type: 'late', wait: waits };
    case 'late, of an earlier wait':
      return { type: 'late', wait: waits - 1 };
    // The reply to homing comes as a finished step with its output, not as a heard line, so it
    // bypasses parseGrblLine.
    case '$H ok':
      return { type: 'done', step: 'home', output: { type: 'ok' } };
    case '$H error':
      return { type: 'done', step: 'home', output: { type: 'error', code: 5 } };
    case '$H reset':
      return { type: 'done', step: 'home', output: { type: 'reset' } };
    default:
      return { type: 'heard', line: parseGrblLine(text), at: 'now' };
  }
}

/** What is done, in a few words. Waits, and what a run makes of each report, are left out. */
function wordsOf(effect: GrblEffect): string[] {
  switch (effect.type) {
    case 'realtime':
      return [effect.command];
    case 'send':
      return [effect.line];
    case 'run':
      return [effect.input];
    case 'endRun':
      return [`run ${effect.as}`];
    case 'endActivity':
      return [`procedure ${effect.as}`];
    case 'stopped': {
      // With both flags set this gives "stopped, seen at rest, begun anew", with neither just
      // "stopped".
      const [rests, restarted] = [effect.hasSettled, effect.hasRestarted];
      return [`stopped${rests ? ', seen at rest' : ''}${restarted ? ', begun anew' : ''}`];
    }
    case 'discardLines':
    case 'stopFeeding':
      return [effect.type];
    case 'followRun':
    case 'wait':
      return [];
  }
}

/**
 * `from` is laid over openingState. `does` joins the effects of the whole script in one list, so
 * it fixes their order but not which event caused which.
 */
interface Case {
  readonly name: string;
  readonly from?: Partial<GrblState>;
  readonly events: readonly string[];
  readonly does: readonly string[];
  /** The condition, its alarm, and how far the position is known. */
  readonly ends: string;
}

/**
 * Undefined facts drop out. Code 3 with a lock and a lost position gives "alarmed, 3, asks for
 * unlocking, lost"; an alarm known only from a report has no code and gives "alarmed, unknown".
 */
const endOf = ({ condition, trust }: GrblState) => {
  const alarm = 'alarm' in condition ? condition.alarm : undefined;
  const facts = alarm && [alarm.code, alarm.asksFor && `asks for ${alarm.asksFor}`];
  return [condition.type, ...(facts ?? []), trust].filter((word) => word !== undefined).join(', ');
};

const homed = { trust: 'homed' } as const;
const ended = ['run cancelled', 'procedure failed'];
/**
 * After a welcome, the lines under way are discarded before the run and the procedure end, and the
 * comparison insists on that order.
 */
const begunAnew = ['discardLines', ...ended];

/**
 * Repeated reports matter. One `held` doesn't bring the reset but the second does, as the case of
 * the second stop shows with a "halt" between them. In the same way, two `idle` or `locked`
 * reports follow the welcome before "stopped" is expected.
 */
const cases: readonly Case[] = [
  // Stopping
  {
    name: 'a machine that was seen at rest before its reset still knows its place',
    from: homed,
    events: [moving, 'halt', slowing, held, held, welcome, idle, idle],
    does: [
      'stopFeeding',
      'feedHold',
      'reset',
      ...begunAnew,
      ...ended,
      'stopped, seen at rest, begun anew',
    ],
    ends: 'ready, kept',
  },
  {
    name: 'a machine that doesn’t hear the hold is reset while it moves, and its place is lost',
    from: homed,
    events: [moving, 'halt', moving, 'late', 'ALARM:3', welcome, toUnlock, locked, locked],
    does: [
      'stopFeeding',
      'feedHold',
      'reset',
      'run cancelled',
      'procedure failed',
      ...begunAnew,
      ...ended,
      'stopped, begun anew',
    ],
    ends: 'alarmed, 3, asks for unlocking, lost',
  },
  {
    name: 'a reset that noise swallows is repeated once, and then told',
    from: homed,
    events: ['halt', held, held, held, held, held, held],
    does: ['stopFeeding', 'feedHold', 'reset', 'reset', ...ended, 'stopped, seen at rest'],
    ends: 'ready, kept',
  },
  {
    name: 'a controller that says nothing more is reset all the same',
    events: ['halt', 'late', 'late'],
    does: ['stopFeeding', 'feedHold', 'reset', ...ended, 'stopped'],
    ends: 'ready, unknown',
  },
  {
    name: 'a machine that still slows down isn’t reset because an earlier wait is over',
    events: ['halt', slowing, 'late, of an earlier wait'],
    does: ['stopFeeding', 'feedHold'],
    ends: 'halting, unknown',
  },
  {
    name: 'a second stop changes nothing about the first',
    events: ['halt', held, 'halt', held, 'halt'],
    does: ['stopFeeding', 'feedHold', 'stopFeeding', 'reset', 'stopFeeding'],
    ends: 'restarting, unknown',
  },
  {
    name: 'a stop on the way to the switches is a reset, as nothing else is heard there',
    from: homed,
    events: ['home', 'halt', 'ALARM:6', welcome, '$H reset'],
    does: ['$H', 'stopFeeding', 'reset', 'run cancelled', 'procedure failed', ...begunAnew],
    ends: 'restarting, 6, lost',
  },
  // Alarms
  {
    name: 'after a critical alarm nothing but a reset is sent',
    from: homed,
    events: ['ALARM:2', 'home', 'halt'],
    does: ['run failed', 'procedure failed', 'procedure failed', 'stopFeeding', 'reset'],
    ends: 'restarting, 2, asks for reset, homed',
  },
  {
    name: 'a controller that was woken hears again, and its alarm stays until it is cleared',
    from: homed,
    events: ['ALARM:2', 'reset', welcome, toUnlock, locked, locked],
    does: ['run failed', 'procedure failed', 'reset', ...begunAnew, 'stopped, begun anew'],
    ends: 'alarmed, 2, asks for unlocking, homed',
  },
  {
    name: 'the modes that a procedure couldn’t restore are sent once, when the alarm is cleared',
    events: ['ALARM:5', 'modesLost', locked, '[MSG:Caution: Unlocked]', idle],
    does: ['run failed', 'procedure failed', 'G0G17G21G90G94'],
    ends: 'ready, unknown',
  },
  {
    name: 'an alarm that was raised before anybody listened is shown by a report',
    events: [locked],
    does: [],
    ends: 'alarmed, unknown',
  },
  // Restarts
  {
    name: 'a controller that begins anew by itself counts from another place',
    from: homed,
    events: [welcome],
    does: begunAnew,
    ends: 'ready, lost',
  },
  {
    name: 'so does one that begins anew more often than it was asked to',
    from: homed,
    events: ['reset', welcome, welcome],
    does: ['reset', ...begunAnew, ...begunAnew],
    ends: 'restarting, lost',
  },
  {
    name: 'a restart ends homing',
    events: ['home', welcome],
    does: ['$H', ...begunAnew],
    ends: 'ready, unknown',
  },
  // Homing
  {
    name: 'homing clears an alarm, and the machine knows its place',
    events: ['ALARM:1', 'reset', welcome, idle, idle, 'ALARM:4', 'home', '$H ok'],
    does: [
      'run failed',
      'procedure failed',
      'reset',
      ...begunAnew,
      'stopped, begun anew',
      'run failed',
      'procedure failed',
      '$H',
      'procedure succeeded',
    ],
    ends: 'ready, homed',
  },
  {
    name: 'a refused homing leaves the alarm, and the place unknown',
    events: [toUnlock, 'home', '$H error'],
    does: ['$H', 'procedure failed'],
    ends: 'alarmed, asks for unlocking, lost',
  },
  {
    name: 'an "ok" after an alarm has homed nothing',
    events: ['home', 'ALARM:9', '$H ok'],
    does: ['$H', 'run failed', 'procedure failed'],
    ends: 'alarmed, 9, lost',
  },
  {
    name: 'nothing begins to move while everything is being stopped',
    events: ['halt', 'home'],
    does: ['stopFeeding', 'feedHold', 'procedure failed'],
    ends: 'halting, unknown',
  },
  // The connection
  {
    name: 'a stop ends with the connection',
    events: ['halt', 'disconnected', 'halt'],
    does: [
      'stopFeeding',
      'feedHold',
      'discardLines',
      'run unknown',
      'procedure failed',
      'stopped',
      'stopFeeding',
      'stopped',
    ],
    ends: 'disconnected, unknown',
  },
];

for (const { name, from, events, does, ends } of cases) {
  test(name, () => {
    let state: GrblState = { ...openingState, ...from };
    const done: string[] = [];
    for (const text of events) {
      // eventOf has to see the same state that decideGrbl gets, or "late" would carry the wrong
      // number.
      const decision = decideGrbl(state, eventOf(text, state));
      state = decision.state;
      done.push(...decision.effects.flatMap(wordsOf));
    }
    assert.deepEqual(done, does);
    assert.equal(endOf(state), ends);
  });
}

/**
 * For a homed machine, a place survives a report about G55 and a G54 that differs only in X and Y,
 * but not one whose Z became -9. A reset that was asked for keeps it, while a welcome out of
 * nowhere loses it.
 */
const zeroPlaces: readonly (readonly [events: readonly string[], isKnown: boolean])[] = [
  [['zeroFound'], true],
  [['zeroFound', '[G55:0,0,-9]', '[G54:1,1,0]'], true],
  [['zeroFound', '[G54:0,0,-9]'], false], // somebody else has moved the zero
  [['zeroFound', 'reset', welcome, idle, idle, 'home', '$H ok'], true],
  [['zeroFound', 'ALARM:1'], false],
  [['zeroFound', welcome], false],
  [['zeroFound', 'home', '$H error'], false],
];
test.for(zeroPlaces)('after %j, where the zero was found is known: %s', ([events, isKnown]) => {
  const found = (trust: Trust) => {
    let state: GrblState = { ...openingState, trust };
    // The idle report comes first to give the state a machine position; without one, "zeroFound"
    // records no place.
    for (const text of [idle, ...events]) state = decideGrbl(state, eventOf(text, state)).state;
    return state.zeroPlaces.has('G54');
  };
  assert.equal(found('homed'), isKnown);
  // A machine that wasn't homed counts from another place once it is.
  assert.equal(found('unknown'), isKnown && !events.includes('home'));
});

test('in whatever order things happen, a stop ends, and nothing begins to move before', () => {
  const told = ['halt', 'reset', 'home', 'late', 'disconnected', 'modesLost'];
  const heard = [
    '$H ok',
    '$H reset',
    'ALARM:1',
    'ALARM:3',
    welcome,
    toUnlock,
    moving,
    held,
    locked,
  ];
  const known = new Set<string>();
  /** States, each with the wait that runs and the events that led there. */
  let reached: [GrblState, number | undefined, string][] = [
    [{ ...openingState, ...homed }, undefined, ''],
  ];
  // Seven rounds try sequences of up to seven events. With 15 events to choose from, these would
  // be 15^7, about 171 million ways, so a situation that was met before isn't followed again.
  for (let step = 0; step < 7; step += 1) {
    const next: typeof reached = [];
    for (const [before, waitBefore, wayBefore] of reached) {
      for (const text of [...told, ...heard]) {
        const way = `${wayBefore} ${text}`;
        const { state, effects } = decideGrbl(before, eventOf(text, before));
        const begun = effects.find((one) => one.type === 'wait');
        // A new wait replaces the one that runs, "late" uses it up, and otherwise it goes on.
        // After "late" without a new wait this is undefined, which fails the next check if the
        // stop still lasts.
        const wait = begun?.event.wait ?? (text === 'late' ? undefined : waitBefore);
        if (isStopping(state.condition)) {
          // The numbers must match as well, because decideGrbl ignores "late" for a wait other
          // than state.waits, and the stop would then hang.
          assert.equal(wait, state.waits, `Nothing ends the stop after${way}.`);
        }
        // Realtime commands don't count as movement. The condition before the event decides, so
        // even the event that ends a stop may not send a line or start a run.
        const isMoving = effects.some(({ type }) => type === 'run' || type === 'send');
        assert.ok(!isMoving || !isStopping(before.condition), `It moves after${way}.`);
        // Trust may be lost at any step, but only a homing that succeeded may turn an untrusted
        // position into a trusted one.
        const isNewlyTrusted = isTrusted(state) && !isTrusted(before);
        assert.ok(!isNewlyTrusted || text === '$H ok', `Its place is made up after${way}.`);

        const { condition, trust, machine, owesModes, status, waits } = state;
        // The key holds whether the wait is current, not its number, since a growing number would
        // make equal situations look new and the search would explode.
        const key = [condition, trust, machine, owesModes, status?.native, wait === waits];
        // This comes after the checks, so a step into a known situation is still checked; only its
        // successors aren't tried again.
        if (known.has(JSON.stringify(key))) continue;
        known.add(JSON.stringify(key));
        next.push([state, wait, way]);
      }
    }
    reached = next;
  }
  // Without this, a search that ran dry early would pass having checked almost nothing.
  assert.ok(known.size > 1000, `Only ${known.size} states were tried.`);
});
