// How everything is stopped: the machine is held until it rests, so that it still knows its place, and then reset.

import { linearAxes } from '@zorlen/runtime/machines/gcode';
import { pollInterval } from '../protocol/realtime.ts';
import { become, type GrblDecision, type GrblEffect } from './decision.ts';
import {
  alarmOf,
  atRest,
  isTrusted,
  type GrblCondition,
  type GrblState,
  type Halting,
  type Restarting,
} from './state.ts';

const LONGEST_HOLD_WITHOUT_SIGN = 4 * pollInterval; // milliseconds
const LONGEST_RESTART = 10 * pollInterval;
const LOOKS_UNTIL_STILL = 50;
const MOST_RESETS = 2;
const REPORTS_AFTER_RESET = 2; // the first may have been on its way before

export function halt(state: GrblState): GrblDecision {
  const { state: next, effects } = beginHalt(state);
  return become(next, { type: 'stopFeeding' }, ...effects);
}

function beginHalt(state: GrblState): GrblDecision {
  const { condition } = state;
  switch (condition.type) {
    case 'disconnected':
      return become(state, outcomeOf(condition));
    case 'halting':
      return become(state);
    case 'restarting':
      return become({ ...state, condition: { ...condition, isHalt: true } });
    case 'homing':
      return reset(state, { isHalt: true });
    case 'ready':
    case 'alarmed': {
      const alarm = alarmOf(condition);
      return alarm?.asksFor === 'reset'
        ? reset(state, { isHalt: true })
        : wait(state, { type: 'halting', alarm, looks: 0 }, 'feedHold');
    }
  }
}

/** Has the controller begin anew. Where that is on its way already, it isn't asked again. */
export function restart(state: GrblState): GrblDecision {
  const { condition } = state;
  switch (condition.type) {
    case 'disconnected':
      return become(state, outcomeOf(condition));
    case 'halting':
    case 'restarting':
      return become(state);
    case 'ready':
    case 'alarmed':
    case 'homing':
      return reset(state, { isHalt: false });
  }
}

/** Goes on with a stop, as far as the last report allows. */
export function followStop(state: GrblState): GrblDecision {
  const { condition } = state;
  if (condition.type === 'halting') return watchHold(state, condition);
  if (condition.type === 'restarting') return watchRestart(state, condition);
  return become(state);
}

/** For too long, no report has brought the stop on. */
export function giveUpWaiting(state: GrblState): GrblDecision {
  const { condition } = state;
  if (condition.type === 'halting') return reset(state, { isHalt: true });
  if (condition.type === 'restarting') return finish(state, condition);
  return become(state);
}

/** The machine rests once two reports show it in the same place. */
function watchHold(state: GrblState, halting: Halting): GrblDecision {
  const { machine, status } = state;
  // Noise may have swallowed the hold. Then the reset must not wait until the machine rests by itself.
  if (status?.state === 'Run') return become(state);
  const { last } = halting;
  const isStill =
    machine !== undefined &&
    last !== undefined &&
    linearAxes.every((axis) => machine[axis] === last[axis]);
  if (isStill && ['Hold:0', 'Idle', 'Alarm'].includes(status?.native ?? '')) {
    const kept = isTrusted(state) ? ({ ...state, trust: 'kept' } as const) : state;
    return reset(kept, { isHalt: true, hasSettled: true });
  }
  const looks = halting.looks + 1;
  return looks < LOOKS_UNTIL_STILL
    ? wait(state, { ...halting, looks, last: machine })
    : reset(state, { isHalt: true });
}

function watchRestart(state: GrblState, restarting: Restarting): GrblDecision {
  const condition = { ...restarting, reports: restarting.reports + 1 };
  if (condition.reports < REPORTS_AFTER_RESET) return become({ ...state, condition });
  // Noise may swallow the reset, so one that shows no effect is repeated.
  return condition.restarts > 0 || condition.resets === MOST_RESETS
    ? finish(state, condition)
    : sendReset(state, condition);
}

function reset(
  state: GrblState,
  { isHalt, hasSettled = false }: { readonly isHalt: boolean; readonly hasSettled?: boolean },
): GrblDecision {
  const alarm = alarmOf(state.condition);
  const counts = { resets: 0, restarts: 0, reports: 0 };
  return sendReset(state, { type: 'restarting', alarm, isHalt, hasSettled, ...counts });
}

const sendReset = (state: GrblState, restarting: Restarting): GrblDecision =>
  wait(state, { ...restarting, resets: restarting.resets + 1, reports: 0 }, 'reset');

/** Sends the command, and sees to it that the condition ends also when the controller says nothing more. */
function wait(
  state: GrblState,
  condition: Halting | Restarting,
  command?: 'feedHold' | 'reset',
): GrblDecision {
  const waits = state.waits + 1;
  const milliseconds = condition.type === 'halting' ? LONGEST_HOLD_WITHOUT_SIGN : LONGEST_RESTART;
  const sent: GrblEffect[] = command ? [{ type: 'realtime', command }] : [];
  const event = { type: 'late', wait: waits } as const;
  return become({ ...state, condition, waits }, ...sent, { type: 'wait', milliseconds, event });
}

function finish(state: GrblState, restarting: Restarting): GrblDecision {
  const ended: GrblEffect[] = [
    { type: 'endRun', as: 'cancelled' },
    { type: 'endActivity', as: 'failed', why: 'Stopped.' },
  ];
  return become(
    { ...state, condition: atRest(restarting.alarm) },
    ...(restarting.isHalt ? ended : []),
    outcomeOf(restarting),
  );
}

/** What is known of a stop when it ends here. */
export const outcomeOf = (condition: GrblCondition): GrblEffect => ({
  type: 'stopped',
  hasSettled: condition.type === 'restarting' && condition.hasSettled,
  hasRestarted: condition.type === 'restarting' && condition.restarts > 0,
});
