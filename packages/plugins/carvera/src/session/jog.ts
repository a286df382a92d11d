import { every, onAbort } from '@zorlen/core';
import {
  machineJogParameters,
  type AdmittedHold,
  type MachineRefusal,
  type RunningHold,
} from '@zorlen/runtime/machines';
import { highestFeed, realtime } from '../device-values.ts';
import { carveraRealtime } from '../link/frames.ts';
import { admit } from './admission.ts';
import { axisOf, invalid, moveOn, restingPlace } from './by-hand.ts';
import type { CarveraMill } from './mill.ts';

// Milliseconds of travel. The mill can't be told to drop a move, so it ends those that it has when the person lets go.
const FIRST_MOVE = 50; // all of a tap: it goes on with the first renewal
const LEAD = 150; // less, and the axis stutters when a report is late
const ASK_EVERY = 50; // milliseconds, while it moves

/**
 * Moves an axis for as long as a person holds its control: in short moves, which never lead far ahead of where the mill
 * says it is. When nobody renews the hold any more, the mill stops by itself.
 */
export async function beginJog(
  mill: CarveraMill,
  { componentId, hold, parameters, bound }: AdmittedHold,
): Promise<RunningHold | MachineRefusal> {
  const { data } = machineJogParameters.safeParse(parameters);
  if (!data) return invalid('Some values are not valid for this control.');
  const refusal = admit(mill, { componentId, action: hold, kind: 'hold', expectedRunId: null });
  if (refusal) return refusal;
  const axis = axisOf(data.axis);
  if (typeof axis !== 'string') return axis;
  const place = await restingPlace(mill);
  if ('code' in place) return place;

  const feed = Math.min(data.feed, highestFeed);
  const lengthOf = (milliseconds: number) => (feed / 60_000) * milliseconds;
  const { stops } = mill;
  let goal = place[axis]; // where the moves lead that were sent
  let renewedAt = -Infinity;
  let isReleased = false;
  const move = async (length: number): Promise<void> => {
    const from = goal;
    const way = data.direction * length;
    goal += way; // before it is sent, so that no report in between has it sent twice
    goal = from + (await moveOn(mill, { axis, from, way, feed }));
  };
  const goOn = async (): Promise<void> => {
    const position = mill.status?.machine[axis];
    const isHeld = performance.now() - renewedAt < bound - LEAD;
    // A stop ends the hold, too: nothing that a finger still presses may move the machine after it.
    if (isReleased || !isHeld || mill.stops !== stops || position === undefined) return;
    const missing = lengthOf(LEAD) - Math.abs(goal - position);
    if (missing > lengthOf(LEAD) / 4) await move(missing);
  };
  const ask = () => mill.write(carveraRealtime(realtime.ask));
  const quietly = (sending: Promise<void>) => void sending.catch(() => undefined); // the link's end is told elsewhere

  const endHold = mill.beginHold();
  try {
    await move(lengthOf(FIRST_MOVE));
  } catch {
    endHold();
    return { code: 'MACHINE_UNAVAILABLE', message: 'The link dropped.' };
  }
  const stopFollowing = mill.changes.subscribe(() => quietly(goOn()));
  const stopAsking = every(ASK_EVERY, () => quietly(ask()));
  const end = () => {
    if (isReleased) return;
    isReleased = true;
    endHold();
    stopFollowing();
    stopAsking();
  };
  onAbort(mill.signal, end);
  return {
    async extend() {
      renewedAt = performance.now();
      await ask();
    },
    async release() {
      end();
      return mill.accepted();
    },
  };
}
