// The controls of the machine, by component and action.

import type { AdmittedAction, MachineReceipt } from '@zorlen/runtime/machines';
import { decimal, isWorkOffset, workOffsets } from '@zorlen/runtime/machines/gcode';
import { startHoming } from '../procedures/homing.ts';
import { PLATE_THICKNESS } from '../procedures/plate.ts';
import { startProbing } from '../procedures/probing.ts';
import { step } from '../procedures/step.ts';
import { toolChange } from '../procedures/tool-change.ts';
import { grblFeedOverrideBytes } from '../protocol/realtime.ts';
import { applyToRun } from '../run/verbs.ts';
import { isStopping } from '../state/state.ts';
import { admit } from '../controller/admission.ts';
import type { GrblController } from '../controller/controller.ts';

/**
 * A handler gets the whole action, though its parameters are unchecked JSON that each handler
 * casts to the shape it expects.
 */
export type ActionHandler = (
  controller: GrblController,
  action: AdmittedAction,
) => Promise<MachineReceipt>;

/** Repeats the admission with what the controller said last, and sends. */
export function applyAction(
  controller: GrblController,
  action: AdmittedAction,
  own: Readonly<Record<string, ActionHandler>> = {},
): Promise<MachineReceipt> {
  const { operationId, componentId, action: id, expectedRunId } = action;
  // The admission runs inside the once callback, keyed by the operation, so it judges the state at
  // the time of sending and belongs to the same single attempt as the handler.
  return controller.receipts.once(operationId, async () => {
    const refusal = admit(controller, { componentId, id, kind: 'action', expectedRunId });
    if (refusal) return controller.rejected(refusal.code, refusal.message);
    const key = `${componentId}:${id}`;
    // A caller's own handlers come before the shared ones, so they can replace one of them. What
    // neither table has goes to the current run, which is how pause, resume and cancel arrive in
    // applyToRun.
    const handler = own[key] ?? handlers[key];
    if (handler) return handler(controller, action);
    return controller.run
      ? applyToRun(controller, controller.run, action)
      : controller.rejected('MACHINE_ACTION_UNDECLARED', `${key} is not declared.`);
  });
}

const ROUTER_SECONDS = 60;
const ROUTER_SPEED = 18_000;

const handlers: Readonly<Record<string, ActionHandler>> = {
  async 'motion:motion.home'(controller, { operationId }) {
    await controller.wake(); // before it begins: the restart would end it
    const activity = startHoming(controller, operationId);
    const { activityId } = activity.view;
    // Homing outlasts this call, so the receipt is accepted at once with the activity's id. The
    // first callback confirms success, the second supplies the message of a failure.
    return controller.receipts.remember(
      operationId,
      controller.accepted({ activityId }),
      controller.after(
        () => activity.view.state === 'succeeded',
        () => (activity.view.state === 'failed' ? activity.view.message : undefined),
      ),
    );
  },

  'motion:motion.step': step,

  async 'motion:offset.set'(controller, { parameters }) {
    const { axes } = parameters as { readonly axes: readonly string[] };
    const { workOffset } = controller;
    // G10 counts the offsets from 1 and the list from 0, so the first entry becomes P1.
    const place = workOffsets.indexOf(workOffset) + 1;
    // With L20 the current position becomes the given coordinate. For the first offset and the
    // axes x and y the line is G10L20P1X0Y0, which leaves Z as it was.
    const zeros = axes.map((axis) => `${axis.toUpperCase()}0`).join('');
    const reply = await controller.send(`G10L20P${place}${zeros}`);
    await rereadOffsets(controller);
    // Whoever sets the place of a piece works from it, also where a program's end had chosen that zero. Z alone is set for the
    // next bit, too, and who does that may not have noticed the change.
    const isPlaced = axes.some((axis) => axis !== 'z');
    if (reply.type === 'ok' && isPlaced) controller.tell({ type: 'offsetSelected', workOffset });
    if (reply.type === 'ok' && axes.includes('z')) controller.tell({ type: 'zeroFound' });
    return controller.replied(reply);
  },

  async 'motion:offset.select'(controller, { parameters }) {
    const { workOffset } = parameters as { readonly workOffset: string };
    if (!isWorkOffset(workOffset)) {
      return controller.rejected('MACHINE_ACTION_PARAMETERS_INVALID', 'There is no such zero.');
    }
    const reply = await controller.send(workOffset);
    // Told only after an ok, since a refused line leaves the controller on its former offset.
    if (reply.type === 'ok') controller.tell({ type: 'offsetSelected', workOffset });
    await rereadOffsets(controller);
    return controller.replied(reply);
  },

  async 'controller:controller.unlock'(controller) {
    await controller.wake();
    return controller.replied(await controller.send('$X'));
  },

  'controller:controller.reset': stop,

  async 'controller:interaction.respond'(controller, { parameters }) {
    const { promptId, answer } = parameters as { readonly promptId: string; answer: string };
    const { activity } = controller;
    if (activity?.respond(promptId, answer)) return controller.accepted();
    // The id may name the open question or the activity itself. The second form lets somebody
    // cancel while the activity works and asks nothing.
    const isAbout =
      activity?.view.awaiting?.promptId === promptId || activity?.view.activityId === promptId;
    // Reached only when the activity did not take the answer itself. An activity that is over is
    // not finished a second time, and the caller hears that the question is stale.
    if (activity?.isBusy && isAbout && answer === 'cancel') {
      activity.finish('failed', 'Cancelled.');
      return controller.accepted();
    }
    return controller.rejected(
      'MACHINE_ACTION_PROMPT_STALE',
      'This question is not asked any more.',
    );
  },

  async 'touch-plate:probe.run'(controller, { operationId, parameters }) {
    const { thickness = PLATE_THICKNESS } = parameters as { readonly thickness?: number };
    // The receipt only says that probing began. Its outcome has to be followed through the
    // activity with this id.
    const { activityId } = startProbing(controller, thickness, operationId).view;
    return controller.accepted({ activityId });
  },

  async 'tools:tool.change'(controller, { operationId, parameters }) {
    const { tool } = parameters as { readonly tool: number };
    const { activityId } = toolChange(controller, tool, { operationId }).activity.view;
    return controller.accepted({ activityId });
  },

  async 'router:spindle.set'(controller, { parameters }) {
    const {
      on,
      speed = ROUTER_SPEED,
      seconds = ROUTER_SECONDS,
    } = parameters as unknown as SpindleParameters;
    if (on) return runRouter(controller, speed, seconds);
    // Without a timed run, M5 is simply the next line. During one it would wait behind the dwell,
    // up to the full time, so the reset below takes its place.
    if (!controller.isRouterTimed) return controller.replied(await controller.send('M5'));
    // Nothing moves, and the controller hears no line before the time is over.
    return (await controller.reset())
      ? controller.accepted()
      : controller.unknown('The controller did not show that the router is off. Look at it.');
  },

  async 'coolant:switch.set'(controller, { operationId, parameters }) {
    const { on } = parameters as { readonly on: boolean };
    // A realtime toggle gets no reply of its own, so a stopping controller is ruled out before
    // anything is sent.
    if (isStopping(controller.state.condition)) return controller.replied({ type: 'unsent' });
    const isOn = () => controller.accessories.includes('F');
    // The command only toggles, so it goes out just when the reported state differs. Sent
    // regardless, a repeated request for on would switch the coolant off.
    if (isOn() !== on) controller.realtime('floodToggle');
    const confirm = controller.after(() => isOn() === on);
    return controller.receipts.remember(operationId, controller.accepted(), confirm);
  },

  async 'feed:level.set'(controller, { operationId, parameters }) {
    const { ratio } = parameters as { readonly ratio: number };
    // Grbl takes feed overrides from 10 to 200 percent. A ratio of 0.5 gives 50, while 2.5 gives
    // 250 and is cut to 200. The confirmation below waits for this limited goal, as the ratio
    // asked for might never be reported.
    const goal = Math.min(200, Math.max(10, Math.round(ratio * 100)));
    // Grbl's override bytes are mostly relative steps, so the sequence is worked out from the
    // override reported last.
    controller.realtimeBytes(grblFeedOverrideBytes(controller.overrides.feed, goal));
    const confirm = controller.after(() => controller.overrides.feed === goal);
    return controller.receipts.remember(operationId, controller.accepted(), confirm);
  },
};

interface SpindleParameters {
  readonly on: boolean;
  readonly speed?: number;
  readonly seconds?: number;
}

/** The controller itself ends the run, so that no router goes on turning when the connection is lost. */
async function runRouter(
  controller: GrblController,
  speed: number,
  seconds: number,
): Promise<MachineReceipt> {
  if (controller.isRouterTimed) {
    // Queued behind the first run, a second one would start the router again by itself.
    return controller.rejected(
      'MACHINE_ACTION_BUSY',
      'The router is on a timed run. Switch it off first.',
    );
  }
  // All three lines are handed over before the first await, so nothing else from this side can
  // come between them. With the defaults they are M3S18000, G4P60 and M5, and the M5 is already on
  // its way while the router turns.
  const on = controller.send(`M3S${decimal(speed)}`);
  void controller.send(`G4P${decimal(seconds)}`);
  controller.tell({ type: 'routerTimed', isTimed: true });
  void untilRouterStops(controller);
  // Waits for the reply to M3 alone, so the caller hears after the start and not after the whole
  // dwell.
  return controller.replied(await on);
}

async function untilRouterStops(controller: GrblController): Promise<void> {
  // Grbl works through its lines in order, so this reply comes only once the dwell is over. Until
  // then the timed flag stays set, and it keeps jobs and a second timed run from starting.
  await controller.send('M5');
  controller.tell({ type: 'routerTimed', isTimed: false });
}

/**
 * Stops everything. Once the controller has begun anew nothing moves or turns, also where the position is lost. Before, an
 * idle machine may still have its router on.
 */
export async function stop(controller: GrblController): Promise<MachineReceipt> {
  // Not awaited, so that the reset is asked for at once and its result alone decides the receipt.
  void controller.halt();
  return (await controller.reset()) // the one with which the halt ends
    ? controller.accepted()
    : controller.unknown('The controller did not show that it stopped. Look at the machine.');
}

/**
 * Marks the known offsets as changed before asking for them with $#, which makes Grbl print its
 * stored offsets. Both offset handlers call this even after a refusal, so what is known comes from
 * the controller and not from the request.
 */
async function rereadOffsets(controller: GrblController): Promise<void> {
  controller.tell({ type: 'offsetsChanged' });
  await controller.send('$#');
}
