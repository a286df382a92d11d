import { decimal, workOffsets } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { grblAlarm, grblErrorSentence } from '../protocol/codes.ts';
import type { GrblActivity } from '../controller/activity.ts';
import { beginInMillimetres } from './modes.ts';

const probeTravel = 50; // millimetres; a bit parked above the last zero reaches the plate
const END_CLEARANCE = 1; // millimetres that are left of the travel
const probeFeed = 150; // millimetres a minute; the plate and the bit outlive it
const LIFT = 5;

/** Probes the top of the stock with a plate on it. The procedure goes on by itself. */
export function startProbing(
  controller: GrblController,
  plateThickness: number,
  operationId: string,
): GrblActivity {
  const activity = controller.beginActivity({
    kind: 'probing',
    label: 'Probing Z with the touch plate',
    componentId: 'touch-plate',
    operationId,
    steps: [
      ['Attach the magnet to the bit and set the plate under it', 'person'],
      ['Probe down to the plate', 'machine'],
      ['Remove the plate and the magnet', 'person'],
    ],
  });
  void probeWithPerson(controller, activity, plateThickness);
  return activity;
}

async function probeWithPerson(
  controller: GrblController,
  activity: GrblActivity,
  plateThickness: number,
): Promise<void> {
  const answer = await activity.ask('Is the magnet on the bit and the plate under it?', [
    { id: 'continue', label: 'Plate is in place', role: 'confirm' },
    { id: 'cancel', label: 'Cancel', role: 'cancel' },
  ]);
  if (answer !== 'continue') return activity.finish('failed', 'Cancelled.');
  activity.advance();
  const modes = await beginInMillimetres(controller, activity);
  const failure = modes
    ? await probeZ(controller, activity, plateThickness)
    : 'The controller did not answer.';
  await modes?.restore();
  if (failure !== undefined) return activity.finish('failed', failure);
  activity.advance();
  await activity.ask('Remove the plate and the magnet.', [
    { id: 'done', label: 'Done', role: 'confirm' },
  ]);
  activity.finish('succeeded');
}

/**
 * Moves down to the plate and sets the active work coordinate system's zero to what lies under it. The
 * parser has to be in millimetres. Gives why it failed.
 */
export async function probeZ(
  controller: GrblController,
  activity: GrblActivity,
  plateThickness: number,
): Promise<string | undefined> {
  controller.tell({ type: 'forget', what: 'lastProbe' });
  const probed = await controller.send(`G91G38.2Z-${decimal(reachOf(controller))}F${probeFeed}`);
  const isAbsoluteAgain = activity.isBusy && (await controller.send('G90')).type === 'ok';
  if (!isAbsoluteAgain) controller.tell({ type: 'modesLost' });
  const contact = controller.lastProbe;
  if (probed.type !== 'ok' || !contact?.isSuccess || !isAbsoluteAgain) {
    return controller.alarm === undefined
      ? 'The probe did not touch the plate.'
      : grblAlarm(controller.alarm).sentence;
  }

  // Other offsets lie upon that of the work coordinate system, so it has to leave room for them.
  await controller.send('$#');
  const others =
    (controller.offsets.get('G92')?.[2] ?? 0) + (controller.offsets.get('TLO')?.[0] ?? 0);
  const zero = contact.position.z - plateThickness - others;
  const place = workOffsets.indexOf(controller.workOffset) + 1;
  // The lift is finished before the offsets are read back: the controller tells them only at rest.
  for (const line of [`G10L2P${place}Z${decimal(zero)}`, `G91G0Z${LIFT}`, 'G90', 'G4P0', '$#']) {
    if (!activity.isBusy) return 'The procedure was ended.';
    const reply = await controller.send(line);
    if (reply.type !== 'ok') {
      return reply.type === 'error' ? grblErrorSentence(reply.code) : 'The controller was reset.';
    }
  }
  controller.tell({ type: 'offsetsChanged' });
  controller.tell({ type: 'zeroFound' });
  return undefined;
}

/** How far to probe: the stock may lie anywhere in the travel, but a machine that wasn't homed doesn't know its end. */
function reachOf({ isHomingEnabled, isTrusted, machine, travel }: GrblController): number {
  if (!isHomingEnabled || !isTrusted || !machine || !travel) return probeTravel;
  return Math.max(END_CLEARANCE, machine.z - travel.z.min - END_CLEARANCE);
}
