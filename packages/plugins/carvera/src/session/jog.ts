import {
  machineJogParameters,
  type AdmittedHold,
  type MachineRefusal,
  type RunningHold,
} from '@zorlen/runtime/machines';
import { decimal, linearAxes } from '@zorlen/runtime/machines/gcode';
import { carveraTravel, highestFeed, realtime } from '../device-values.ts';
import { carveraRealtime } from '../link/frames.ts';
import { admit, notConnected } from './admission.ts';
import type { CarveraMill } from './mill.ts';

const jogSegment = 500; // milliseconds of travel; one and a half of them stay within the hold's bound
const SMALLEST_MOVE = 0.001; // millimetres

/**
 * Moves an axis for as long as a person holds its control: in short moves, the next of which is sent when the
 * last is half done. When nobody renews the hold any more, the mill stops by itself.
 */
export async function beginJog(
  mill: CarveraMill,
  { componentId, hold, parameters }: AdmittedHold,
): Promise<RunningHold | MachineRefusal> {
  const { data } = machineJogParameters.safeParse(parameters);
  if (!data) return invalid('Some values are not valid for this control.');
  const refusal = admit(mill, { componentId, action: hold, kind: 'hold', expectedRunId: null });
  if (refusal) return refusal;
  const { status } = mill;
  if (!status) return notConnected;
  if (status.playing || mill.isHolding) {
    return {
      code: 'MACHINE_ACTION_PRECONDITION_FAILED',
      message: 'The machine must be idle to jog.',
    };
  }
  const axis = linearAxes.find((one) => one === data.axis.toLowerCase());
  if (!axis) return invalid(`This machine has no ${data.axis.toUpperCase()} axis.`);

  const feed = Math.min(data.feed, highestFeed);
  const segment = (feed / 60_000) * jogSegment;
  const { min, max } = carveraTravel[axis];
  const { stops } = mill;
  let target = status.machine[axis];
  let isReleased = false;
  mill.isHolding = true;

  const step = async (): Promise<void> => {
    const position = mill.status?.machine[axis];
    const isBehind = position === undefined || Math.abs(position - target) > segment / 2;
    // A stop ends the hold, too: nothing that a finger still presses may move the machine after it.
    if (isReleased || mill.stops !== stops || isBehind) return;
    const goal = Math.min(max, Math.max(min, target + data.direction * segment));
    const distance = goal - target;
    if (Math.abs(distance) < SMALLEST_MOVE) return;
    target = goal;
    await mill.send([`$J ${axis.toUpperCase()}${decimal(distance)} F${Math.round(feed)}`]);
  };
  try {
    await step();
  } catch {
    mill.isHolding = false;
    return { code: 'MACHINE_UNAVAILABLE', message: 'The link dropped.' };
  }
  return {
    async extend() {
      await mill.write(carveraRealtime(realtime.ask));
      await step();
    },
    async release() {
      if (!isReleased) mill.isHolding = false;
      isReleased = true;
      return mill.accepted();
    },
  };
}

const invalid = (message: string): MachineRefusal => ({
  code: 'MACHINE_ACTION_PARAMETERS_INVALID',
  message,
});
