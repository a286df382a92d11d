// The controls of the mill: what each sends, and by what its effect shows.

import type {
  ActionConfirmation,
  AdmittedAction,
  MachineReceipt,
  MachineRefusal,
} from '@zorlen/runtime/machines';
import { decimal, workOffsets } from '@zorlen/runtime/machines/gcode';
import { carveraCommands, realtime } from '../device-values.ts';
import { emptySpindle } from '../program/checks.ts';
import { carveraRealtime } from '../link/frames.ts';
import { toolChangeSteps, toolPromptOf } from '../report.ts';
import { admit } from './admission.ts';
import type { CarveraMill } from './mill.ts';
import { followProbing, probingLines, probingSteps } from './probing.ts';
import { endProcedure, type NewProcedure, type Procedure } from './procedures.ts';
import { step } from './step.ts';
import { showsRest } from './stop.ts';

/**
 * What a control comes to: the lines to send, and how its effect will be known. That is either a
 * procedure followed to its end, or a test on the state the mill shows.
 */
interface Plan {
  readonly lines: readonly string[];
  /**
   * The three names left out are filled in by applyAction from the action itself, so a planner
   * can't tie a procedure to the wrong operation.
   */
  readonly procedure?: Omit<NewProcedure, 'activityId' | 'operationId' | 'componentId'>;
  /** Begins before the lines are sent, as the mill may answer before the sending has settled. */
  readonly follow?: (procedure: Procedure) => Promise<void>;
  /** What is kept in mind once the lines are on their way. */
  readonly remember?: () => void;
  /** Whether the mill shows the effect. Without it, and without a procedure, the sending is enough. */
  readonly isShown?: () => boolean;
}

type Planner = (mill: CarveraMill, action: AdmittedAction) => Plan | MachineRefusal;

/**
 * Admits the action, plans it, sends the lines and stores a receipt with a way to confirm it
 * later. Pairing, stepping and switching off a timed spindle leave before the planning, as each
 * has its own way of getting an answer.
 */
export function applyAction(mill: CarveraMill, action: AdmittedAction): Promise<MachineReceipt> {
  const { operationId, componentId, action: id, expectedRunId, signal } = action;
  const { receipts, procedures } = mill.facts;
  return receipts.once(operationId, async () => {
    const refusal = admit(mill, { componentId, action: id, kind: 'action', expectedRunId });
    if (refusal) return mill.rejected(refusal.code, refusal.message);
    if (id === 'makera.probe.pair') return pairProbe(mill, signal);
    if (id === 'motion.step') return step(mill, action);
    // Must come before the planners. Theirs would send an ordinary line, which the mill doesn't
    // hear while it counts the time.
    if (id === 'spindle.set' && isSwitchedOffEarly(mill, action)) return switchOffNow(mill);
    // The key joins component and action, since light, air and vacuum share the action switch.set.
    // A pair without a planner becomes a refusal instead of an error.
    const plan = planners[`${componentId}:${id}`]?.(mill, action) ?? undeclared(id);
    if ('code' in plan) return mill.rejected(plan.code, plan.message);

    const procedure =
      plan.procedure &&
      procedures.begin(
        { ...plan.procedure, componentId, operationId, activityId: `${id}-${operationId}` },
        mill.time,
      );
    // Deliberately not awaited: the lines are sent only after this, so waiting for the mill's
    // answer here would never end.
    if (procedure) void plan.follow?.(procedure);
    try {
      await mill.send(plan.lines);
    } catch {
      // Some lines may have reached the mill before the link dropped, so neither success nor
      // refusal can be claimed. The plan's remember step is skipped too.
      if (procedure) endProcedure(procedure, 'unknown', mill.time);
      return mill.unknown('The link dropped while sending.');
    }
    plan.remember?.();
    mill.log('info', `Sent ${componentId} ${id}.`);
    mill.changes.emit();
    return receipts.remember(
      operationId,
      mill.accepted(procedure && { activityId: procedure.activityId }),
      confirmationOf(plan, procedure),
    );
  });
}

function confirmationOf({ isShown }: Plan, procedure: Procedure | undefined) {
  if (!procedure) {
    // Reads the state anew at each call, so a pending effect turns into a confirmed one once the
    // mill shows it. Without isShown there is no confirmation to give.
    return isShown && ((): ActionConfirmation => ({ status: isShown() ? 'confirmed' : 'pending' }));
  }
  return (): ActionConfirmation => {
    if (procedure.state === 'succeeded') return { status: 'confirmed' };
    // A procedure that ended as unknown also stays pending, as nothing has disproved its effect.
    if (procedure.state !== 'failed') return { status: 'pending' };
    const { message = 'The machine halted.' } = procedure;
    return { status: 'refuted', code: 'MACHINE_ACTION_PROVIDER_REJECTED', message };
  };
}

const PAIRING_MILLISECONDS = 15_000;

async function pairProbe(mill: CarveraMill, signal: AbortSignal): Promise<MachineReceipt> {
  // It may answer before the sending has settled.
  const answer = mill.waitForText(/PAIR (?:SUCCESS|FAIL)/i, {
    signal,
    timeout: PAIRING_MILLISECONDS,
  });
  try {
    await mill.send([carveraCommands.pairProbe]);
  } catch {
    return mill.unknown('The link dropped while pairing.');
  }
  const line = await answer;
  // Silence is not a failed pairing: the probe may have paired without the answer getting through.
  if (line === undefined) return mill.unknown('The machine did not say whether the probe paired.');
  return /SUCCESS/i.test(line)
    ? mill.accepted()
    : mill.rejected(
        'MACHINE_ACTION_PROVIDER_REJECTED',
        'The probe did not pair. Hold it near the spindle and try again.',
      );
}

/**
 * Also true for a spindle.set that would be harmless otherwise, since only the timed run decides
 * which way the switching off goes.
 */
const isSwitchedOffEarly = ({ facts }: CarveraMill, { parameters }: AdmittedAction) =>
  facts.timedSpindle !== undefined && !(parameters as { readonly on: boolean }).on;

/** While the mill counts the time, it hears nothing but a stop. */
async function switchOffNow(mill: CarveraMill): Promise<MachineReceipt> {
  const hasStopped = await showsRest(mill, mill.write(carveraRealtime(realtime.stop)));
  // The timed run is forgotten only once the mill shows rest. Until then the facts keep it, and
  // with it the refusal of most other controls.
  if (!hasStopped) return mill.unknown('The mill didn’t show that the spindle is off. Look at it.');
  mill.facts.spindleStopped();
  return mill.accepted();
}

const undeclared = (id: string): MachineRefusal => ({
  code: 'MACHINE_ACTION_UNDECLARED',
  message: `The Carvera has no control “${id}” there.`,
});

/**
 * Used when the request leaves them out: one minute at a speed of 10,000.
 */
const SPINDLE_SECONDS = 60;
const SPINDLE_SPEED = 10_000;

/**
 * Gives all the steps of a change. Putting a tool back keeps only the first of them, and measuring
 * only the last.
 */
const toolChange = (label: string): Plan['procedure'] & {} => ({
  kind: 'tool-change',
  label,
  steps: toolChangeSteps,
});

const toggle =
  (name: 'light' | 'air' | 'vacuum', on: string, off: string): Planner =>
  ({ facts }, { parameters }) => {
    const wanted = (parameters as { readonly on: boolean }).on;
    // Before the first diagnosis the value is undefined and equals neither on nor off, so the
    // effect stays pending.
    return { lines: [wanted ? on : off], isShown: () => facts.diagnose?.[name] === wanted };
  };

const commands = carveraCommands;

const planners: Readonly<Record<string, Planner>> = {
  'motion:motion.home': () => ({
    lines: [commands.home],
    procedure: {
      kind: 'homing',
      label: 'Homing',
      steps: [{ id: 'home', label: 'Find the home switches', actor: 'machine' }],
    },
  }),

  'controller:controller.unlock': ({ facts }) => ({
    lines: [commands.unlock],
    // A missing status doesn't count as unlocked, because the mill then shows nothing at all.
    isShown: () => facts.status !== undefined && facts.status.state !== 'Alarm',
  }),

  'controller:controller.reset': ({ facts }) => ({
    lines: [commands.restart],
    remember: () => facts.restarting(),
  }),

  'motion:offset.set'({ facts }, { parameters }) {
    const { axes } = parameters as { readonly axes: readonly string[] };
    // The list counts from 0 and P from 1. With the second offset selected and the axes x and y,
    // the line reads "G10 L20 P2 X0 Y0", which makes the present position the zero of those axes.
    const place = workOffsets.indexOf(facts.workOffset) + 1;
    const zeros = axes.map((axis) => ` ${axis.toUpperCase()}0`).join('');
    return { lines: [`G10 L20 P${place}${zeros}`, commands.offsets] };
  },

  'motion:offset.select'({ facts }, { parameters }) {
    const { workOffset } = parameters as { readonly workOffset: string };
    return {
      lines: [workOffset, commands.modes],
      isShown: () => facts.workOffset === workOffset,
    };
  },

  'probe:probe.run': (mill) => ({
    lines: probingLines(mill),
    procedure: {
      kind: 'probing',
      label: 'Probe Z',
      steps: probingSteps,
      isDone: () => false, // the mill also rests before the zero is set
    },
    // As isDone never holds, the end of this procedure depends on the following, not on the mill
    // coming to rest.
    follow: (procedure) => followProbing(mill, procedure),
  }),

  'tools:tool.change'(_, { parameters }) {
    const { tool } = parameters as { readonly tool: number };
    const name = tool === 0 ? 'the probe' : `T${tool}`;
    return { lines: [commands.changeTool(tool)], procedure: toolChange(`Change to ${name}`) };
  },

  'tools:makera.tool.drop': () => ({
    lines: [commands.changeTool(-1)],
    procedure: { ...toolChange('Put the tool back'), steps: toolChangeSteps.slice(0, 1) },
  }),

  // The mill then waits for a person, which the report tells as a question.
  'tools:makera.tool.fit': () => ({ lines: [commands.release] }),

  'tools:makera.tool.measure': () => ({
    lines: [commands.measureTool],
    procedure: { ...toolChange('Measure the tool'), steps: toolChangeSteps.slice(2) },
  }),

  'tools:interaction.respond'(mill, { parameters }) {
    const { promptId, answer } = parameters as { readonly promptId: string; answer: string };
    // Both tests are needed: the mill must still be waiting, and the answer must belong to this
    // wait and not to an earlier one.
    const isAsked = mill.status?.state === 'Tool' && promptId === toolPromptOf(mill);
    // The tool is clamped first, as a loose one can't be measured.
    if (isAsked && answer === 'fitted') return { lines: [commands.clamp, commands.measureTool] };
    return {
      code: 'MACHINE_ACTION_PROMPT_STALE',
      message: 'This question is not asked any more.',
    };
  },

  'spindle:spindle.set'({ facts, status, time }, { parameters }) {
    const {
      on,
      speed = SPINDLE_SPEED,
      seconds = SPINDLE_SECONDS,
    } = parameters as { readonly on: boolean; speed?: number; seconds?: number };
    // Reached only without a timed run, since applyAction has already dealt with the other case.
    if (!on) return { lines: [commands.spindleOff] };
    if (facts.timedSpindle) {
      return { code: 'MACHINE_ACTION_BUSY', message: 'The spindle is on a timed run already.' };
    }
    const noTool = emptySpindle({ status }, { turned: ['fitted'] });
    if (noTool !== undefined) {
      return { code: 'MACHINE_ACTION_PRECONDITION_FAILED', message: noTool };
    }
    return {
      // The mill itself ends it, so that no spindle goes on turning when the link is lost.
      lines: [
        commands.spindleOn(Number(decimal(speed))),
        commands.dwell(Number(decimal(seconds))),
        commands.spindleOff,
      ],
      // Remembered only after the sending, with the time at which the plan was made. From then on,
      // the availability rules hold back other controls with effects.
      remember: () => facts.spindleTimed(time),
    };
  },

  'light:switch.set': toggle('light', commands.lightOn, commands.lightOff),
  'air:switch.set': toggle('air', commands.airOn, commands.airOff),
  'vacuum:switch.set': toggle('vacuum', commands.vacuumOn, commands.vacuumOff),

  'feed:level.set'({ facts }, { parameters }) {
    const { ratio } = parameters as { readonly ratio: number };
    const percentage = Math.round(ratio * 100);
    return {
      lines: [commands.feedRate(percentage)],
      // Compares with the rounded number that was sent. A ratio of 0.333 is sent as 33, and would
      // never match if it were compared unrounded.
      isShown: () => facts.status?.feed.override === percentage,
    };
  },

  'controller:run.pause': ({ facts }, { requestedBy }) => ({
    lines: [commands.pause],
    remember: () => facts.paused(requestedBy.kind === 'agent' ? 'agent' : 'person'),
    // A program may end before the pause takes hold. Without the first test, the pause would then
    // stay pending for good.
    isShown: () => !facts.run || facts.status?.state === 'Pause',
  }),

  'controller:run.resume': ({ facts }) => ({
    lines: [commands.resume],
    remember: () => facts.resumed(),
    isShown: () => facts.status?.state !== 'Pause',
  }),

  'controller:run.cancel': ({ facts }) => ({
    lines: [commands.cancel],
    remember: () => facts.ending('cancel'),
    // Confirmed when the facts hold no run any more, not when the command has been sent.
    isShown: () => !facts.run,
  }),
};
