import {
  machineStepParameters,
  type AdmittedAction,
  type MachineReceipt,
  type MachineRefusal,
} from '@zorlen/runtime/machines';
import { axisOf, moveOn, restingPlace } from './by-hand.ts';
import type { CarveraMill } from './mill.ts';
import { isIdle } from './procedures.ts';

const SHOWS_WITHIN = 2000; // milliseconds beyond the time that the move takes
const SAME_PLACE = 0.01; // millimetres

/** Moves an axis by an exact length, or as far as it goes, and returns once the mill shows that it is there. */
export async function step(
  mill: CarveraMill,
  { parameters }: AdmittedAction,
): Promise<MachineReceipt> {
  const refuse = ({ code, message }: MachineRefusal) => mill.rejected(code, message);
  const { axis: name, distance, feed } = machineStepParameters.parse(parameters);
  const axis = axisOf(name);
  if (typeof axis !== 'string') return refuse(axis);
  const place = await restingPlace(mill);
  if ('code' in place) return refuse(place);
  const from = place[axis];
  let way: number;
  try {
    way = await moveOn(mill, { axis, from, way: distance, feed });
  } catch {
    return mill.unknown('The link dropped while sending.');
  }
  if (way === 0) {
    const message = `${axis.toUpperCase()} is at its end.`;
    return refuse({ code: 'MACHINE_ACTION_PRECONDITION_FAILED', message });
  }
  // Until then a report may still tell the old place, from which the next step would begin.
  const isThere = () => {
    const { status } = mill;
    return (
      status !== undefined &&
      isIdle(status) &&
      Math.abs(status.machine[axis] - from - way) < SAME_PLACE
    );
  };
  const { stops } = mill;
  const lasts = (Math.abs(way) / feed) * 60_000;
  await mill.waitFor(() => isThere() || mill.stops !== stops, lasts + SHOWS_WITHIN);
  return isThere() ? mill.accepted() : mill.unknown('The mill didn’t show that it got there.');
}
