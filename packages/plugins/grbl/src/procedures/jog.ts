import {
  machineJogParameters,
  type AdmittedHold,
  type RunningHold,
} from '@zorlen/runtime/machines';
import { decimal, linearAxes } from '@zorlen/runtime/machines/gcode';
import { admit } from '../controller/admission.ts';
import type { GrblController } from '../controller/controller.ts';
import { cappedFeed, invalid, jogLine, restingPlace, wayLeft, type Refusal } from './by-hand.ts';

/**
 * Moves an axis for as long as a person holds its control: short moves, queued for no longer than the bound.
 * When nobody renews the hold any more, the machine stops by itself.
 */
export async function beginJog(
  controller: GrblController,
  { componentId, hold, parameters, operationId, bound }: AdmittedHold,
): Promise<RunningHold | Refusal> {
  const refusal = admit(controller, { componentId, id: hold, kind: 'hold', expectedRunId: null });
  if (refusal) return refusal;
  const { data } = machineJogParameters.safeParse(parameters);
  if (!data) return invalid('Some values are not valid for this control.');
  const axis = linearAxes.find((one) => one === data.axis.toLowerCase());
  if (!axis) return invalid(`The LongMill has no ${data.axis.toUpperCase()} axis.`);
  const place = await restingPlace(controller);
  if ('code' in place) return place;

  const feed = cappedFeed(data.feed);
  const duration = bound / 2;
  const length = (feed / 60_000) * duration * data.direction;
  let goal = place[axis]; // where the queued moves lead
  let queuedUntil = 0;
  let isInFlight = false;
  let isReleased = false;

  const extend = async (): Promise<void> => {
    const now = performance.now();
    const queued = Math.max(0, queuedUntil - now);
    const way = Number(decimal(wayLeft(controller, axis, goal, length)));
    const lasts = way === 0 ? 0 : Math.min(1, way / length) * duration; // the last one is shorter
    if (isReleased || isInFlight || way === 0 || queued + lasts > bound) return;
    isInFlight = true;
    queuedUntil = now + queued + lasts;
    goal += way;
    const reply = await controller.send(jogLine(axis, way, feed));
    isInFlight = false;
    // The move may have been read only after the release.
    if (isReleased) controller.realtime('jogCancel');
    if (reply.type !== 'ok') isReleased = true;
  };
  await extend();
  return {
    extend,
    async release() {
      isReleased = true;
      controller.realtime('jogCancel');
      // grblHAL drops the lines that it hasn't read yet, without an answer.
      if (controller.firmware.startsWith('GrblHAL')) controller.discardInFlight();
      return controller.receipts.remember(
        operationId,
        controller.accepted(),
        controller.after(() => controller.status?.state === 'Idle'),
      );
    },
  };
}
