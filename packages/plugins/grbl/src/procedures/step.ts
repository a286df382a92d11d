/*
 * Makes one jog out of an admitted request: the axis name is matched without regard to case, the
 * resting place is awaited, and the distance becomes the way left before the feed is capped and
 * the line sent. Each refusal returns before that jog goes out.
 */
import {
  machineStepParameters,
  type AdmittedAction,
  type MachineReceipt,
} from '@zorlen/runtime/machines';
import { linearAxes } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { cappedFeed, invalid, jogLine, restingPlace, wayLeft } from './by-hand.ts';

/** Moves an axis by an exact length, or as far as it goes. */
export async function step(
  controller: GrblController,
  { parameters }: AdmittedAction,
): Promise<MachineReceipt> {
  const refuse = ({ code, message }: { readonly code: string; readonly message: string }) =>
    controller.rejected(code, message);
  const { axis: name, distance, feed } = machineStepParameters.parse(parameters);
  const axis = linearAxes.find((one) => one === name.toLowerCase());
  if (!axis) return refuse(invalid(`The LongMill has no ${name.toUpperCase()} axis.`));
  const place = await restingPlace(controller);
  // A refusal has a code and a place has none, which tells them apart.
  if ('code' in place) return refuse(place);
  const way = wayLeft(controller, axis, place[axis], distance);
  if (way === 0) {
    const message = `${axis.toUpperCase()} is at its end.`;
    return refuse({ code: 'MACHINE_ACTION_PRECONDITION_FAILED', message });
  }
  return controller.replied(await controller.send(jogLine(axis, way, cappedFeed(feed))));
}
