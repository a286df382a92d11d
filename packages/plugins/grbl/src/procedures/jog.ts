import {
  machineJogParameters,
  type AdmittedHold,
  type RunningHold,
} from '@zorlen/runtime/machines';
import { decimal, linearAxes } from '@zorlen/runtime/machines/gcode';
import { admit } from '../controller/admission.ts';
import type { GrblController } from '../controller/controller.ts';

const longMillMaximumRate = 4000; // millimetres a minute

interface Refusal {
  readonly code: string;
  readonly message: string;
}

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
  const isIdle = controller.status?.state === 'Idle';
  if (!isIdle || controller.run?.state === 'running' || controller.activity?.isBusy) {
    return { code: 'MACHINE_ACTION_BUSY', message: 'Jog only while the machine is idle.' };
  }

  const feed = Math.min(data.feed, longMillMaximumRate);
  const duration = bound / 2;
  const length = (feed / 60_000) * duration * data.direction;
  const line = `$J=G91G21${axis.toUpperCase()}${decimal(length)}F${decimal(feed)}`;
  const range = controller.isTrusted ? controller.travel?.[axis] : undefined;
  let queuedUntil = 0;
  let isInFlight = false;
  let isReleased = false;

  /** Two more moves would still end within the travel. */
  const hasRoom = () => {
    if (!range) return true;
    const end = (controller.machine?.[axis] ?? 0) + 2 * length;
    const rounding = 1e-6;
    return end >= range.min - rounding && end <= range.max + rounding;
  };
  const extend = async (): Promise<void> => {
    const now = performance.now();
    const queued = Math.max(0, queuedUntil - now);
    if (isReleased || isInFlight || queued + duration > bound || !hasRoom()) return;
    isInFlight = true;
    queuedUntil = now + queued + duration;
    const reply = await controller.send(line);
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

const invalid = (message: string): Refusal => ({
  code: 'MACHINE_ACTION_PARAMETERS_INVALID',
  message,
});
