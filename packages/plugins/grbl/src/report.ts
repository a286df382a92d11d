// What the controller's state means to the people who watch the machine.

import { isEqual } from '@zorlen/core';
import type {
  ComponentObservation,
  ComponentValue,
  MachineAlert,
  MachineAvailability,
  MachineCheck,
  MachineObservation,
  MachineRemedy,
  MachineRun,
  MachineSnapshot,
} from '@zorlen/runtime/machines';
import { linearAxes, positionOf, tidyPosition } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from './controller/controller.ts';
import { usableActions } from './controller/descriptor.ts';
import { grblAlarm, grblErrorSentence, grblReference } from './protocol/codes.ts';

/**
 * Keyed by the state without its substate, so "Hold:0" and "Hold:1" both read as held. A state
 * that is not listed becomes "unknown" in stateOf.
 */
const statusWords: Readonly<Record<string, MachineSnapshot['state']['status']>> = {
  Idle: 'ready',
  Run: 'active',
  Jog: 'active',
  Home: 'active',
  Check: 'active',
  Tool: 'held',
  Hold: 'held',
  Door: 'held',
  Sleep: 'held',
  Alarm: 'alarm',
};

/** These act by bytes that the controller hears at once, also while it times the router. */
const realtimeActions: ReadonlySet<string> = new Set([
  'spindle.set',
  'switch.set',
  'level.set',
  'controller.reset',
  'run.pause',
  'run.cancel',
]);

const remedy = (componentId: string, action: string): MachineRemedy => ({
  type: 'action',
  componentId,
  action,
});
const home = remedy('motion', 'motion.home');
const unlock = remedy('controller', 'controller.unlock');

/**
 * Gathers one snapshot from the controller's present fields and changes nothing in it. Before the
 * first report there is no reportedAt, so the current time stands in.
 */
export function grblReport(controller: GrblController): MachineSnapshot {
  const run = runOf(controller);
  return {
    connection: controller.isConnected ? 'connected' : 'disconnected',
    observedAt: controller.reportedAt ?? controller.now(),
    state: stateOf(controller),
    ...(run && { run }),
    components: components(controller),
    activities: controller.activity ? [controller.activity.view] : [],
    checks: grblChecks(controller),
    availability: availability(controller),
    alerts: alerts(controller),
  };
}

/**
 * The order of the cases decides: a homing cycle goes before an alarm, an alarm before a paused
 * job, and only then does the reported state count.
 */
export function stateOf(controller: GrblController): MachineSnapshot['state'] {
  const { status, activity, alarm, run } = controller;
  if (!status) return { status: 'unknown', reason: 'Waiting for the controller to report.' };
  // While homing is busy, "Home" is given whatever the last report said, so an older "Alarm"
  // doesn't show through.
  if (activity?.view.kind === 'homing' && activity.isBusy) {
    return { status: 'active', reason: 'Homing', native: 'Home' };
  }
  if (alarm !== undefined) {
    return { status: 'alarm', native: 'Alarm', reason: grblAlarm(alarm).sentence };
  }
  const { native } = status;
  // A paused job reads as held even when the controller itself reports "Idle"; native still
  // carries the reported word.
  if (run?.state === 'paused' && run.paused) {
    const { reason } = run.paused;
    return { status: 'held', native, ...(reason !== undefined && { reason }) };
  }
  const word = statusWords[status.state] ?? 'unknown';
  // An alarm with a known code has returned above, so "Alarm" here comes without a code and gets
  // the restart as its reason.
  return word === 'alarm'
    ? { status: word, native, reason: 'Homing is required after the controller restarted.' }
    : { status: word, native };
}

/**
 * Progress counts acknowledged lines, and Grbl acknowledges a line once it has taken it in, which
 * can be before the motion ends. With 250 of 1000 acknowledged the fraction is 0.25; an empty
 * program gives 1 instead of dividing by zero. The elapsed milliseconds stop growing once endedAt
 * is set, and a clock that was put back gives 0, not a negative time.
 */
export function runOf(controller: GrblController): MachineRun | undefined {
  const { run } = controller;
  if (!run) return undefined;
  const { runId, name, state, paused, startedAt, endedAt, stage, total, acknowledged } = run;
  return {
    runId,
    state,
    ...(paused && { paused }),
    ...(startedAt !== undefined && { startedAt }),
    ...(endedAt !== undefined && { endedAt }),
    ...(stage !== undefined && { stage }),
    origin: 'qiv',
    delivery: 'streamed',
    program: { name },
    progress: {
      basis: 'queued',
      fraction: total === 0 ? 1 : Math.min(1, acknowledged / total),
      ...(startedAt !== undefined && {
        elapsed: Math.max(0, Date.parse(endedAt ?? controller.now()) - Date.parse(startedAt)),
      }),
      counters: [{ id: 'lines', label: 'Lines', current: acknowledged, total }],
    },
  };
}

/**
 * Gives at most two alerts: one for an alarm or for required homing, and one for a refused line.
 */
export function alerts(controller: GrblController): MachineAlert[] {
  const { alarm, isHomingEnabled, isHomingRequired, status, run } = controller;
  const told: MachineAlert[] = [];
  if (alarm !== undefined) {
    const { sentence, isCritical, losesPosition } = grblAlarm(alarm);
    // Homing is offered first where the alarm has cost the position and the machine can home;
    // otherwise unlocking is the only remedy.
    told.push({
      code: `ALARM:${alarm}`,
      severity: isCritical ? 'fatal' : 'serious',
      message: sentence,
      reference: grblReference,
      blocks: 'motion',
      remedies: losesPosition && isHomingEnabled ? [home, unlock] : [unlock],
    });
  } else if (isHomingEnabled && isHomingRequired && status?.state === 'Alarm') {
    // Reached only without an alarm code, so a restart is not told twice beside a numbered alarm.
    told.push({
      code: 'homing-required',
      severity: 'warning',
      message:
        'The controller restarted when Qiv opened its port, so it does not know where it is.',
      blocks: 'motion',
      remedies: [home, unlock],
    });
  }
  // Told only while the job is paused, since both remedies, resuming and cancelling, act on a
  // paused job. Once the run leaves that state the alert goes by itself.
  if (run?.streamError && run.state === 'paused') {
    const { code, line } = run.streamError;
    told.push({
      code: `error:${code}`,
      severity: 'serious',
      message: `Line ${line}: ${grblErrorSentence(code)}`,
      reference: grblReference,
      blocks: 'run',
      remedies: [remedy('controller', 'run.resume'), remedy('controller', 'run.cancel')],
    });
  }
  return told;
}

/**
 * The alarm check goes by the reported state and not by the alarm code, so it also blocks after a
 * restart that gave no code. The casts are needed because the spread literals widen to plain
 * strings.
 */
export function grblChecks(controller: GrblController): MachineCheck[] {
  const position = { id: 'position', label: 'The machine knows where it is', source: 'observed' };
  const alarm = { id: 'alarm', label: 'No alarm', source: 'observed' };
  return [
    { ...position, ...positionCheck(controller) } as MachineCheck,
    (controller.status?.state === 'Alarm'
      ? { ...alarm, state: 'blocked', detail: 'Clear the alarm first.', remedy: unlock }
      : { ...alarm, state: 'passed' }) as MachineCheck,
  ];
}

/**
 * Without homing switches there is nothing that could clear a block, so the answer is "unknown"
 * with an explanation, not "blocked".
 */
function positionCheck({ isTrusted, isHomingEnabled }: GrblController) {
  if (isTrusted) return { state: 'passed' };
  if (isHomingEnabled) {
    return { state: 'blocked', detail: 'Home the machine first.', remedy: home };
  }
  const detail = 'Without homing switches the job runs from the work zero you set.';
  return { state: 'unknown', detail };
}

/**
 * Covers the usable actions and the manifest's holds by the same rules, so each gets one entry,
 * with a reason where it can't be used.
 */
export function availability(controller: GrblController): MachineAvailability[] {
  const { holds } = controller.options.manifest;
  return [...usableActions(controller), ...holds].map((control) => {
    const { componentId, id } = control;
    const why = unavailabilityOf(controller, control);
    return why
      ? { componentId, id, state: 'unavailable', ...why }
      : { componentId, id, state: 'available' };
  });
}

interface Unavailability {
  readonly code: string;
  readonly message: string;
  readonly remedy?: MachineRemedy;
}

/**
 * The first rule that applies gives the reason, so the order below is also the order of
 * importance. Undefined means available.
 */
function unavailabilityOf(
  { activity, isRouterTimed, status, run }: GrblController,
  { id, effects }: { readonly id: string; readonly effects: readonly string[] },
): Unavailability | undefined {
  // Decided before the busy rules, since an answer may be what a running procedure waits for.
  if (id === 'interaction.respond') {
    return activity?.isWaiting
      ? undefined
      : {
          code: 'MACHINE_ACTION_PRECONDITION_FAILED',
          message: 'Nothing is waiting for an answer.',
        };
  }
  const actsOnMachine = ['motion', 'spindle', 'coordinates'].some((one) => effects.includes(one));
  // Resetting is how a procedure is stopped, and Play stands on the machine itself.
  const isAlwaysThere =
    id.startsWith('run.') || id === 'controller.reset' || id === 'grbl-simulator.lid.press';
  // Actions without an effect on motion, spindle or coordinates stay available during a procedure.
  if (activity?.isBusy && actsOnMachine && !isAlwaysThere) {
    const { label } = activity.view;
    // Lowers only the first letter: "Homing" gives "Finish homing first." The label must not be
    // empty.
    const message = `Finish ${label[0]!.toLowerCase()}${label.slice(1)} first.`;
    return { code: 'MACHINE_ACTION_BUSY', message };
  }
  // Holds for whatever is not in realtimeActions, so run.resume is refused here while run.pause
  // and run.cancel pass.
  if (isRouterTimed && !realtimeActions.has(id)) {
    return {
      code: 'MACHINE_ACTION_BUSY',
      message: 'The router is on a timed run. Switch it off first.',
    };
  }
  if (id === 'run.resume' && run?.state === 'starting') {
    return {
      code: 'MACHINE_ACTION_PERSON_REQUIRED',
      message: 'The job starts when somebody presses Play on the controller.',
    };
  }
  // With the probe input already triggered, a probing move would have no contact left to find.
  if (id === 'probe.run' && status?.pins?.includes('P')) {
    return {
      code: 'MACHINE_ACTION_PRECONDITION_FAILED',
      message: 'The bit already touches the plate.',
      remedy: {
        type: 'person',
        instruction: 'Lift the bit off the plate, or check the magnet is not shorting the plate.',
      },
    };
  }
  return undefined;
}

/**
 * Gives nothing before the first status, and leaves out motion alone while the machine position is
 * unknown.
 */
export function components(controller: GrblController): ComponentObservation[] {
  const { status, machine, trust, workOrigin, workOffset, accessories, tool, overrides } =
    controller;
  if (!status) return [];
  // The assertion relies on the controller having noted a time along with the status checked
  // above.
  const receivedAt = controller.reportedAt!;
  const observed = (
    componentId: string,
    group: ComponentObservation['group'],
    value: ComponentValue,
  ): ComponentObservation => ({ componentId, group, receivedAt, value });
  const pins = status.pins ?? '';
  // Read from the controller and not from the status, because a report without overrides or an "A"
  // field has no accessories. "C" is the router turning counterclockwise.
  const isOn = accessories.includes('S') || accessories.includes('C');
  // Work position is machine position less the work origin: -100 with an origin at -150 gives 50.
  // The commanded speed is 0 while the router is off, whatever speed the report carries, and a
  // feed override of 120 becomes a ratio of 1.2.
  return [
    ...(machine
      ? [
          observed('motion', 'position', {
            kind: 'motion',
            position: {
              work: tidyPosition(positionOf((axis) => machine[axis] - workOrigin[axis])),
              machine: tidyPosition(machine),
            },
            trust,
            workOffset: { id: workOffset, origin: tidyPosition(workOrigin) },
            limits: linearAxes.filter((axis) => pins.includes(axis.toUpperCase())),
          }),
        ]
      : []),
    observed('router', 'accessories', {
      kind: 'spindle',
      mode: isOn ? (accessories.includes('C') ? 'counterclockwise' : 'clockwise') : 'off',
      commanded: isOn ? (status.spindle ?? 0) : 0,
    }),
    observed('coolant', 'accessories', { kind: 'switch', on: accessories.includes('F') }),
    observed('tools', 'tools', {
      kind: 'tools',
      ...(tool !== undefined && { current: tool }),
      table: { revision: '1', capacity: 0, rows: [] },
    }),
    observed('touch-plate', 'inputs', {
      kind: 'probe',
      connected: true,
      triggered: pins.includes('P'),
    }),
    observed('feed', 'state', { kind: 'level', ratio: overrides.feed / 100 }),
  ];
}

/** What watchers have to be told after the last report; nothing when nothing changed. */
export function grblObservation(
  last: MachineSnapshot | undefined,
  report: MachineSnapshot,
): MachineObservation | undefined {
  if (!last) return { type: 'snapshot', snapshot: report };
  // Both times are taken out, so a newer observedAt alone doesn't force a full snapshot.
  const { components: before, observedAt: _before, ...restBefore } = last;
  const { components: now, observedAt, ...rest } = report;
  // A change outside the components needs the full snapshot, because "changed" carries only
  // components. A running job's elapsed time belongs to this part, so its growth brings one too.
  if (!isEqual(restBefore, rest)) return { type: 'snapshot', snapshot: report };
  const changed = now.filter((one) => !before.some((other) => isEqual(one, other)));
  return changed.length > 0 ? { type: 'changed', observedAt, components: changed } : undefined;
}
