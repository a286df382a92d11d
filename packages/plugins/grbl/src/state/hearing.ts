// What each line that the controller says changes.

import { isWorkOffset, linearAxes, positionOf } from '@zorlen/runtime/machines/gcode';
import { grblAlarm } from '../protocol/codes.ts';
import type { GrblAxes, GrblLine, GrblStatus } from '../protocol/lines.ts';
import { become, type GrblDecision } from './decision.ts';
import { reportScale } from './settings.ts';
import {
  alarmOf,
  atRest,
  isStopping,
  isTrusted,
  lostPosition,
  noPlaces,
  positionIn,
  withAlarm,
  withZeroOfBit,
  type Alarm,
  type GrblCondition,
  type GrblState,
} from './state.ts';
import { followStop } from './stopping.ts';

/** Puts the parser's modes where every program expects them. */
export const knownModes = 'G0G17G21G90G94';

const SAME_PLACE = 0.000_001; // millimetres

export function hear(state: GrblState, line: GrblLine, at: string): GrblDecision {
  switch (line.kind) {
    case 'status':
      return report(state, line.status, at);
    case 'alarm':
      return takeAlarm(state, line.code);
    case 'welcome':
      return takeRestart({ ...state, firmware: `${line.firmware} ${line.version}` });
    case 'message':
      return takeMessage(state, line.text);
    case 'parser':
      return become(takeModes(state, line.words));
    case 'probe': {
      const position = positionIn(state, line.position);
      return become({ ...state, lastProbe: { position, isSuccess: line.isSuccess } });
    }
    case 'offset': {
      const scale = reportScale(state.settings);
      const values = line.values.map((value) => value * scale);
      return become(takeOffset(state, line.name, values));
    }
    case 'setting':
      return become({ ...state, settings: new Map(state.settings).set(line.id, line.value) });
    case 'ok':
    case 'error':
    case 'feedback':
    case 'other':
      return become(state);
  }
}

/** Somebody else may have moved the Z zero: nobody knows then where it was found, but they had the bit that is fitted. */
function takeOffset(state: GrblState, name: string, values: GrblAxes): GrblState {
  const offsets = new Map(state.offsets).set(name, values);
  const [, , before = 0] = state.offsets.get(name) ?? [];
  const [, , z = 0] = values;
  if (Math.abs(z - before) <= SAME_PLACE) return { ...state, offsets };
  const zeroPlaces = new Map(state.zeroPlaces);
  zeroPlaces.delete(name);
  return { ...withZeroOfBit(state, name), offsets, zeroPlaces };
}

function report(state: GrblState, status: GrblStatus, at: string): GrblDecision {
  const placed = takePlace(state, status);
  const heard: GrblState = {
    ...placed,
    status,
    reportSequence: state.reportSequence + 1,
    reportedAt: at,
    home: state.trust === 'homed' ? (state.home ?? placed.machine) : state.home,
    ...(status.overrides && {
      overrides: status.overrides,
      accessories: status.accessories ?? '',
    }),
  };
  const isLocked = status.state === 'Alarm';
  const known = isLocked ? become(showLocked(heard)) : unlock(heard);
  const next = followStop(known.state);
  const seen = { state: status.state, before: state.status?.state };
  return become(next.state, ...known.effects, { type: 'followRun', ...seen }, ...next.effects);
}

/** Where the machine is, and where its work zero. */
function takePlace(state: GrblState, status: GrblStatus): GrblState {
  const { workOrigin: before } = state;
  const workOrigin = status.workOffset ? positionIn(state, status.workOffset) : before;
  const isMoved = linearAxes.some((axis) => Math.abs(workOrigin[axis] - before[axis]) > SAME_PLACE);
  const offsetRevision = state.offsetRevision + (isMoved ? 1 : 0);
  const placed = { ...state, workOrigin, offsetRevision };
  if (status.machine) return { ...placed, machine: positionIn(state, status.machine) };
  if (!status.work) return placed;
  const work = positionIn(state, status.work);
  return { ...placed, machine: positionOf((axis) => work[axis] + workOrigin[axis]) };
}

/** An alarm may have been raised before anybody listened, or its line got lost. */
function showLocked(state: GrblState): GrblState {
  const alarm = alarmOf(state.condition) ?? {};
  return { ...state, condition: withAlarm(state.condition, alarm) };
}

/** The controller takes lines again, and first of all those that it is owed. */
export function unlock(state: GrblState): GrblDecision {
  const condition = withAlarm(state.condition, undefined);
  if (!state.owesModes || isStopping(condition)) return become({ ...state, condition });
  return become({ ...state, condition, owesModes: false }, { type: 'send', line: knownModes });
}

function takeAlarm(state: GrblState, code: number): GrblDecision {
  const { sentence, losesPosition, isCritical } = grblAlarm(code);
  const alarm: Alarm = { code, ...(isCritical && { asksFor: 'reset' }) };
  const { condition } = state;
  return become(
    {
      ...state,
      condition: condition.type === 'homing' ? atRest(alarm) : withAlarm(condition, alarm),
      ...(losesPosition && lostPosition),
    },
    // Stopping a machine that doesn't come to rest raises an alarm as well.
    { type: 'endRun', as: isHalting(condition) ? 'cancelled' : 'failed', why: sentence },
    { type: 'endActivity', as: 'failed', why: sentence },
  );
}

function takeRestart(state: GrblState): GrblDecision {
  const { condition } = state;
  const offsets = new Map(state.offsets);
  for (const forgotten of ['G92', 'TLO']) offsets.delete(forgotten);
  // A controller that restarts by itself, as after a power cut, counts from another place than before.
  const isAsked = condition.type === 'restarting' && condition.restarts < condition.resets;
  const why = isHalting(condition) ? undefined : 'The controller was reset.';
  return become(
    {
      ...state,
      condition: restarted(condition),
      ...(!isAsked && (isTrusted(state) ? lostPosition : noPlaces)),
      offsets,
      workOffset: 'G54',
      owesModes: false, // it begins with those that programs expect
    },
    { type: 'discardLines', as: 'reset' },
    { type: 'endRun', as: 'cancelled', why },
    { type: 'endActivity', as: 'failed', why: why ?? 'Stopped.' },
  );
}

/** The alarm is still to be cleared, but the controller hears again. */
function restarted(condition: GrblCondition): GrblCondition {
  const before = alarmOf(condition);
  const alarm = before?.asksFor === 'reset' ? { code: before.code } : before;
  if (condition.type === 'homing') return atRest(alarm);
  if (condition.type !== 'restarting') return withAlarm(condition, alarm);
  return { ...condition, alarm, restarts: condition.restarts + 1 };
}

const isHalting = (condition: GrblCondition): boolean =>
  condition.type === 'halting' || (condition.type === 'restarting' && condition.isHalt);

function takeMessage(state: GrblState, text: string): GrblDecision {
  if (text.includes('Unlocked')) return unlock(state);
  if (!text.includes('to unlock')) return become(state);
  const alarm: Alarm = { ...alarmOf(state.condition), asksFor: 'unlocking' };
  return become({ ...state, condition: withAlarm(state.condition, alarm) });
}

function takeModes(state: GrblState, words: readonly string[]): GrblState {
  const tool = Number(words.map((word) => /^T(\d+)$/.exec(word)?.[1]).find(Boolean));
  return {
    ...state,
    parserWords: words,
    workOffset: words.find(isWorkOffset) ?? state.workOffset,
    // The controller doesn't hear of bits that people fit.
    tool: state.tool ?? (tool > 0 && state.bitChanges === 0 ? tool : undefined),
  };
}
