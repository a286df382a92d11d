// What jogs and steps have in common: where they begin, how far they may go, and their lines.

import { decimal, wayWithin, type LinearAxis, type Position } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { isStopping } from '../state/state.ts';

const longMillMaximumRate = 4000; // millimetres a minute
const COMES_TO_REST = 3000; // milliseconds; most steps end sooner, and jogs that were let go of

export interface Refusal {
  readonly code: string;
  readonly message: string;
}

/**
 * Where the machine stands still. The last report may be older than the last move, and its end would then be taken
 * for further away than it is.
 */
export async function restingPlace(controller: GrblController): Promise<Position | Refusal> {
  const { run, activity, reportSequence: noted } = controller;
  const isStopped = () => isStopping(controller.state.condition); // nothing goes on after a stop
  const isResting = () => controller.reportSequence > noted && controller.status?.state === 'Idle';
  if (run?.state !== 'running' && !activity?.isBusy) {
    controller.realtime('status');
    await controller.waitFor(() => isStopped() || isResting(), COMES_TO_REST);
    if (isResting() && !isStopped() && controller.machine) return controller.machine;
  }
  return { code: 'MACHINE_ACTION_BUSY', message: 'Jog only while the machine is idle.' };
}

export const cappedFeed = (feed: number): number => Math.min(feed, longMillMaximumRate);

/** How much of a way is left before the axis comes to its end, where the machine knows where that is. */
export function wayLeft(
  { isTrusted, travel, state }: GrblController,
  axis: LinearAxis,
  from: number,
  way: number,
): number {
  const range = isTrusted ? travel?.[axis] : undefined;
  if (!range) return way;
  const { min, max } = range;
  // The limit switch is just beyond the place where homing ends.
  const home = state.home?.[axis] ?? max;
  const isHomeAbove = max - home < home - min;
  return wayWithin(isHomeAbove ? { min, max: home } : { min: home, max }, from, way);
}

export const jogLine = (axis: LinearAxis, way: number, feed: number): string =>
  `$J=G91G21${axis.toUpperCase()}${decimal(way)}F${decimal(feed)}`;

export const invalid = (message: string): Refusal => ({
  code: 'MACHINE_ACTION_PARAMETERS_INVALID',
  message,
});
