import { decimal, type Position } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { grblErrorSentence } from '../protocol/codes.ts';
import type { GrblActivity } from '../controller/activity.ts';
import { beginInMillimetres } from './modes.ts';
import { PLATE_THICKNESS } from './plate.ts';
import { probeZ } from './probing.ts';

const parkZ = -5; // machine coordinates: just below the upper limit switch
const parkWorkZ = 30; // above the stock: room for the plate and for a hand
const above = ({ x, y }: Position) => `G53G0X${decimal(x)}Y${decimal(y)}`;

export interface ToolChange {
  readonly activity: GrblActivity;
  /** Whether the bit was changed and the router is as it was. */
  readonly done: Promise<boolean>;
}

/** Leads a person through changing the bit, and finds the top of the stock with the new one. */
export function toolChange(
  controller: GrblController,
  tool: number,
  context: { readonly runId?: string; readonly operationId?: string },
): ToolChange {
  const activity = controller.beginActivity({
    kind: 'tool-change',
    label: `Changing to bit T${tool}`,
    componentId: 'tools',
    ...context,
    steps: [
      ['Park and stop the router', 'machine'],
      [`Fit bit T${tool}, attach the magnet and set the plate under it`, 'person'],
      ['Probe Z with the plate', 'machine'],
      ['Remove the plate and the magnet', 'person'],
    ],
  });
  return { activity, done: changeBit(controller, activity, tool) };
}

async function changeBit(
  controller: GrblController,
  activity: GrblActivity,
  tool: number,
): Promise<boolean> {
  /** Nobody is asked to reach in before the controller has taken every line, and stands still. */
  const sendAll = async (...lines: string[]): Promise<boolean> => {
    for (const line of lines) {
      if (!activity.isBusy) return false;
      const reply = await controller.send(line);
      if (reply.type === 'ok') continue;
      const why =
        reply.type === 'error' ? grblErrorSentence(reply.code) : 'The controller was reset.';
      activity.finish('failed', why);
      return false;
    }
    return activity.isBusy;
  };
  const fail = (why: string): false => {
    activity.finish('failed', why);
    return false;
  };

  const modes = await beginInMillimetres(controller, activity);
  if (!modes) return fail('The controller did not answer.');
  const park =
    controller.isHomingEnabled && controller.isTrusted ? `G53G0Z${parkZ}` : `G90G0Z${parkWorkZ}`;
  if (!(await sendAll('M5', park))) return false;
  const parked = await controller.comeToRest();
  if (!parked) return fail('The controller did not answer.');
  await controller.send('$#'); // the program may have moved the zero
  // Under the last cut there may be the floor of a pocket, and all that follows would be cut as much too deep.
  const { zeroPlace, workOffset } = controller;
  if (zeroPlace && !(await sendAll(above(zeroPlace), 'G4P0'))) return false;
  activity.advance();
  controller.tell({ type: 'bitAwaited' });
  const fitted = await activity.ask(
    [
      `Fit bit T${tool}, then put the magnet on it and the plate under it.`,
      ...(zeroPlace
        ? []
        : [`The plate belongs on the ${workOffset} stock’s top, not on what was cut.`]),
    ].join(' '),
    [
      { id: 'continue', label: 'Bit fitted, plate in place', role: 'confirm' },
      { id: 'cancel', label: 'Cancel', role: 'cancel' },
    ],
  );
  if (fitted !== 'continue') {
    await modes.restore();
    return fail('Cancelled.');
  }
  controller.tell({ type: 'bitFitted', tool });
  activity.advance();
  const failure = await probeZ(controller, activity, PLATE_THICKNESS);
  if (failure !== undefined) {
    await modes.restore();
    return fail(failure);
  }
  controller.tell({ type: 'bitFitted', tool }); // so the zero that was just found is known to be that of this bit
  activity.advance();
  const removed = await activity.ask('Remove the plate and the magnet, and stand clear.', [
    { id: 'done', label: 'Done', role: 'confirm' },
  ]);
  if (removed !== 'done') return fail('Cancelled.');
  const back = zeroPlace ? [`G53G0Z${decimal(parked.z)}`, above(parked)] : [];
  if (!(await sendAll(...back))) return false;
  if (modes.router && !(await sendAll(modes.router, 'G4P3'))) return false;
  if (!(await modes.restore())) return fail('The controller did not take its modes back.');
  activity.finish('succeeded');
  return activity.view.state === 'succeeded';
}
