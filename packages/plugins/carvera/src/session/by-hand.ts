// What jogs and steps have in common: where they begin, and their moves.

import type { MachineRefusal } from '@zorlen/runtime/machines';
import {
  decimal,
  linearAxes,
  wayWithin,
  type LinearAxis,
  type Position,
} from '@zorlen/runtime/machines/gcode';
import { carveraTravel, highestFeed, realtime } from '../device-values.ts';
import { carveraRealtime } from '../link/frames.ts';
import type { CarveraMill } from './mill.ts';
import { isIdle } from './procedures.ts';

const COMES_TO_REST = 3000; // milliseconds; most steps end sooner, and jogs that were let go of

/** Where the mill stands still. A move that begins elsewhere than it seems could leave the travel, and halt the mill. */
export async function restingPlace(mill: CarveraMill): Promise<Position | MachineRefusal> {
  const { stops, facts } = mill;
  const { status: before } = facts;
  const isResting = () => {
    const { status } = mill;
    return status !== undefined && status !== before && isIdle(status) && !status.playing;
  };
  if (!mill.isHolding) {
    await mill.write(carveraRealtime(realtime.ask)).catch(() => undefined);
    await mill.waitFor(() => mill.stops !== stops || isResting(), COMES_TO_REST);
    // Nothing goes on after a stop.
    if (isResting() && mill.stops === stops) return mill.status!.machine;
  }
  return {
    code: 'MACHINE_ACTION_PRECONDITION_FAILED',
    message: 'The machine must be idle to jog.',
  };
}

export function axisOf(name: string): LinearAxis | MachineRefusal {
  const axis = linearAxes.find((one) => one === name.toLowerCase());
  return axis ?? invalid(`This machine has no ${name.toUpperCase()} axis.`);
}

/** Moves an axis on from where it is or will be, as far as it goes, and returns the way that it takes. */
export async function moveOn(
  mill: CarveraMill,
  { axis, from, way, feed }: ByHand,
): Promise<number> {
  const length = Number(decimal(wayWithin(carveraTravel[axis], from, way)));
  if (length === 0) return 0;
  const speed = Math.round(Math.min(feed, highestFeed));
  await mill.send([`$J ${axis.toUpperCase()}${decimal(length)} F${speed}`]);
  return length;
}

interface ByHand {
  readonly axis: LinearAxis;
  readonly from: number;
  readonly way: number;
  readonly feed: number;
}

export const invalid = (message: string): MachineRefusal => ({
  code: 'MACHINE_ACTION_PARAMETERS_INVALID',
  message,
});
