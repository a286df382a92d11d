// What is known of a controller and its machine. `decideGrbl` alone makes the next state of the last.

import { origin, positionOf, type Position, type WorkOffset } from '@zorlen/runtime/machines/gcode';
import type { GrblAxes, GrblOverrides, GrblStatus } from '../protocol/lines.ts';
import { reportScale } from './settings.ts';

/** How far the machine position is known. */
export type Trust = 'homed' | 'kept' | 'lost' | 'unknown';

/** Why the controller takes no lines that move the machine. */
export interface Alarm {
  /** Absent when it has only shown that it is locked. */
  readonly code?: number | undefined;
  /** After a critical alarm it hears nothing but a reset. */
  readonly asksFor?: 'reset' | 'unlocking' | undefined;
}

/** The hold was sent, and the machine slows down. */
export interface Halting {
  readonly type: 'halting';
  readonly alarm?: Alarm | undefined;
  /** How many reports have shown where it is. */
  readonly looks: number;
  readonly last?: Position | undefined;
}

/** The reset was sent. Only when the controller begins anew is the router off, and its buffer empty. */
export interface Restarting {
  readonly type: 'restarting';
  readonly alarm?: Alarm | undefined;
  /** Somebody wants everything stopped. Otherwise the reset only lets the controller hear again. */
  readonly isHalt: boolean;
  /** The machine was seen at rest before the reset. */
  readonly hasSettled: boolean;
  /** How often the reset was sent, and how often the controller has begun anew since. */
  readonly resets: number;
  readonly restarts: number;
  /** Reports since the last reset. */
  readonly reports: number;
}

/** What the controller is about. An alarm that arises meanwhile is kept for later. */
export type GrblCondition =
  | { readonly type: 'ready' }
  | { readonly type: 'alarmed'; readonly alarm: Alarm }
  /** It looks for its switches, and hears nothing but a reset. */
  | { readonly type: 'homing'; readonly alarm?: Alarm | undefined }
  | Halting
  | Restarting
  | { readonly type: 'disconnected'; readonly alarm?: Alarm | undefined };

export interface Probe {
  readonly position: Position;
  readonly isSuccess: boolean;
}

/** Lengths are in millimetres, whatever units the controller reports in. */
export interface GrblState {
  readonly condition: GrblCondition;
  /** How many waits were begun. Only the last one counts. */
  readonly waits: number;

  readonly status: GrblStatus | undefined;
  readonly reportSequence: number;
  readonly reportedAt: string | undefined;
  readonly firmware: string;
  readonly settings: ReadonlyMap<number, number>;
  readonly overrides: GrblOverrides;
  readonly accessories: string;
  /** The words of the parser's last answer to "$G". */
  readonly parserWords: readonly string[];
  readonly lastProbe: Probe | undefined;

  readonly trust: Trust;
  readonly machine: Position | undefined;
  /** Where the last homing cycle ended, in machine coordinates. */
  readonly home: Position | undefined;
  readonly workOrigin: Position;
  readonly workOffset: WorkOffset;
  /** The work coordinate system that somebody chose last, at the machine, for a program or in it. */
  readonly chosenOffset: WorkOffset;
  readonly offsets: ReadonlyMap<string, GrblAxes>;
  /** Where the bit stood when the Z zero of a work coordinate system was found, in machine coordinates. */
  readonly zeroPlaces: ReadonlyMap<string, Position>;
  /** Grows whenever the work offsets may have changed, so that a prepared job notices. */
  readonly offsetRevision: number;
  /** The bit that is fitted, as far as anybody has said so. */
  readonly tool: number | undefined;
  /** How often somebody was asked to fit a bit. Each one sticks out another way than the last. */
  readonly bitChanges: number;
  /** The last change was broken off once they were asked, so either bit may be fitted. */
  readonly isBitUnsure: boolean;
  /** How many changes there had been when the Z zero of a work coordinate system was found. */
  readonly zeroBits: ReadonlyMap<string, number>;
  /**
   * The bit that each Z zero was found with. Absent until somebody names the fitted bit afterwards, since it may have been changed
   * by hand before.
   */
  readonly zeroTools: ReadonlyMap<string, number>;

  /** The router was switched on by hand, and the controller switches it off after a time. */
  readonly isRouterTimed: boolean;
  /** A procedure couldn't restore the parser's modes; it is done as soon as the controller is unlocked. */
  readonly owesModes: boolean;
}

export const openingState: GrblState = {
  condition: { type: 'ready' },
  waits: 0,
  status: undefined,
  reportSequence: 0,
  reportedAt: undefined,
  firmware: 'Grbl',
  settings: new Map(),
  overrides: { feed: 100, rapid: 100, spindle: 100 },
  accessories: '',
  parserWords: [],
  lastProbe: undefined,
  trust: 'unknown',
  machine: undefined,
  home: undefined,
  workOrigin: origin,
  workOffset: 'G54',
  chosenOffset: 'G54',
  offsets: new Map(),
  zeroPlaces: new Map(),
  offsetRevision: 0,
  tool: undefined,
  bitChanges: 0,
  isBitUnsure: false,
  zeroBits: new Map(),
  zeroTools: new Map(),
  isRouterTimed: false,
  owesModes: false,
};

export const alarmOf = (condition: GrblCondition): Alarm | undefined =>
  condition.type === 'ready' ? undefined : condition.alarm;

/** A stop or a reset is under way. */
export const isStopping = ({ type }: GrblCondition): boolean =>
  type === 'halting' || type === 'restarting';

/** The same condition with another alarm, or with none. */
export function withAlarm(condition: GrblCondition, alarm: Alarm | undefined): GrblCondition {
  return condition.type === 'ready' || condition.type === 'alarmed'
    ? atRest(alarm)
    : { ...condition, alarm };
}

/** What is left when nothing is under way any more. */
export const atRest = (alarm: Alarm | undefined): GrblCondition =>
  alarm ? { type: 'alarmed', alarm } : { type: 'ready' };

/** The machine knows where it is. */
export const isTrusted = ({ trust }: GrblState): boolean => trust === 'homed' || trust === 'kept';

/** What is left of places in machine coordinates once the machine may count from elsewhere. */
export const noPlaces: Pick<GrblState, 'zeroPlaces'> = { zeroPlaces: new Map() };
export const lostPosition = { ...noPlaces, trust: 'lost' } as const;

/** Notes that the Z zero fits the bit that is in the router now. */
export function withZeroOfBit(state: GrblState, workOffset: string): GrblState {
  const { zeroBits, bitChanges } = state;
  const zeroTools = new Map(state.zeroTools);
  zeroTools.delete(workOffset);
  return { ...state, zeroBits: new Map(zeroBits).set(workOffset, bitChanges), zeroTools };
}

/** Notes which bit is in the router. A Z zero that was found since the last one was named is taken for that of this bit. */
export function withTool(state: GrblState, tool: number | undefined): GrblState {
  const { zeroTools, workOffset } = state;
  const named = { ...state, tool, isBitUnsure: false };
  if (tool === undefined || zeroTools.has(workOffset)) return named;
  return { ...named, zeroTools: new Map(zeroTools).set(workOffset, tool) };
}

export function positionIn(state: GrblState, values: GrblAxes): Position {
  const scale = reportScale(state.settings);
  const [x = 0, y = 0, z = 0] = values;
  const place = { x, y, z };
  return positionOf((axis) => place[axis] * scale);
}
