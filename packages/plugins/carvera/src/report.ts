// What the mill's state means to the people who watch it.

import type {
  ComponentObservation,
  ComponentValue,
  MachineActivity,
  MachineAlert,
  MachineAvailability,
  MachineCheck,
  MachineRemedy,
  MachineSnapshot,
} from '@zorlen/runtime/machines';
import { tidyPosition } from '@zorlen/runtime/machines/gcode';
import { createQuantity, quantityKinds } from '@zorlen/units';
import { carveraHalt, rackTools } from './device-values.ts';
import type { CarveraState, CarveraStatus } from './link/lines.ts';
import type { CarveraMill } from './session/mill.ts';
import { runOf } from './session/run-report.ts';

/**
 * The cut is made at the end of the list, where the observed activities stand, so those are lost
 * before the mill's own procedures.
 */
const MAX_ACTIVITIES = 16;

/**
 * The record type demands an entry for each CarveraState, so a new state won't compile until it is
 * placed here. Wait counts as active because queued moves are still being finished, while Tool and
 * Sleep count as held.
 */
const statusOf: Readonly<Record<CarveraState, MachineSnapshot['state']['status']>> = {
  Idle: 'ready',
  Run: 'active',
  Home: 'active',
  Wait: 'active',
  Hold: 'held',
  Tool: 'held',
  Pause: 'held',
  Sleep: 'held',
  Alarm: 'alarm',
};

const remedy = (componentId: string, action: string): MachineRemedy => ({
  type: 'action',
  componentId,
  action,
});
const home = remedy('motion', 'motion.home');
const unlock = remedy('controller', 'controller.unlock');
/**
 * A remedy of type action names a control that can be applied through the machine interface. This
 * kind is only text for somebody standing at the mill.
 */
const person = (instruction: string): MachineRemedy => ({ type: 'person', instruction });

/**
 * Builds the whole snapshot in one synchronous pass over the mill, so its parts describe the same
 * moment. Without a status, the state is unknown, and components, checks and observed activities
 * are empty, while each control is still listed, as unavailable.
 */
export function carveraReport(mill: CarveraMill): MachineSnapshot {
  const { facts, connection, status, time } = mill;
  // A run in progress is worked out from the latest status. Without one, the facts may still
  // supply a run that has ended, depending on the time.
  const run = facts.run ? runOf(facts.run, status) : facts.endedRun(time);
  return {
    // Whether it was ever reached, only the retries have to know.
    connection: connection === 'unreachable' ? 'disconnected' : connection,
    observedAt: status ? new Date(facts.statusAt).toISOString() : mill.now(),
    state: machineState(mill),
    ...(run && { run }),
    components: components(mill),
    activities: [...facts.procedures.activities(time), ...observedActivities(mill)].slice(
      0,
      MAX_ACTIVITIES,
    ),
    checks: carveraChecks(mill),
    availability: availability(mill),
    alerts: alerts(mill),
  };
}

function machineState({ status, connection }: CarveraMill): MachineSnapshot['state'] {
  // With no status there is nothing to map, so the connection alone decides the reason given.
  if (!status) {
    const isOccupied = connection === 'occupied';
    const reason = isOccupied ? 'Another app holds the machine.' : 'Not connected.';
    return { status: 'unknown', reason };
  }
  const reason = reasonOf(status);
  return {
    status: statusOf[status.state],
    native: status.state,
    ...(reason !== undefined && { reason }),
  };
}

function reasonOf({ state, halt }: CarveraStatus): string | undefined {
  switch (state) {
    case 'Alarm':
      // A halt without a code reads just "Halted". With code 4, the text is that code's label
      // followed by "(halt 4)".
      return halt === undefined ? 'Halted' : `${carveraHalt(halt).label} (halt ${halt})`;
    case 'Wait':
      return 'Finishing queued moves before pausing';
    case 'Tool':
      return 'Waiting for a person to fit the tool';
    case 'Sleep':
      return 'Asleep';
    default:
      return undefined;
  }
}

export function carveraChecks({ status, facts }: CarveraMill): MachineCheck[] {
  // An empty list means that nothing is known, not that the checks have passed.
  if (!status) return [];
  const check = { id: 'homed', label: 'Homed', source: 'observed' } as const;
  // Both a fresh homing and a kept position count as homed. Any other trust blocks the check and
  // offers homing as the way out.
  const isTrusted = facts.trust === 'homed' || facts.trust === 'kept';
  return [
    isTrusted
      ? { ...check, state: 'passed' }
      : { ...check, state: 'blocked', detail: 'Home the machine first.', remedy: home },
  ];
}

/**
 * The count gives each wait its own prompt. An answer meant for tool-wait-2 no longer matches once
 * the mill waits for the third time, and the answering control in actions.ts compares against this
 * same function.
 */
export const toolPromptOf = ({ facts }: CarveraMill) => `tool-wait-${facts.toolWaits}`;

/** What the mill does without having been told by a control of Qiv. */
function observedActivities(mill: CarveraMill): MachineActivity[] {
  const { status, facts } = mill;
  if (!status) return [];
  const { state, atc, playing, tool } = status;
  // A procedure begun by a control is already listed through the facts. Without this test, the
  // same homing or tool change would show up twice.
  const isOwn = facts.procedures.isAnyInProgress;
  // Undefined when no program runs. Spreading it then adds nothing, so the activity carries no
  // runId.
  const ofRun = facts.run && { runId: facts.run.runId };
  const seen: MachineActivity[] = [];
  if (state === 'Home' && !isOwn) {
    seen.push({
      activityId: 'homing-observed',
      componentId: 'motion',
      kind: 'homing',
      label: 'Homing',
      state: 'in-progress',
      steps: [{ id: 'home', label: 'Find the home switches', actor: 'machine', state: 'active' }],
    });
  }
  // Unlike the other two, this one is shown even during an own procedure, because the mill can't
  // go on until the person has answered.
  if (state === 'Tool') {
    const activityId = toolPromptOf(mill);
    seen.push({
      activityId,
      componentId: 'tools',
      kind: 'tool-change',
      label: tool.target === undefined ? 'Fit the next tool' : `Fit T${tool.target}`,
      ...ofRun,
      state: 'needs-person',
      steps: [
        { id: 'fit', label: 'Fit the tool in the spindle', actor: 'person', state: 'active' },
        { id: 'measure', label: 'Measure it', actor: 'machine', state: 'todo' },
      ],
      awaiting: {
        kind: 'confirmation',
        promptId: activityId,
        label: 'Is the tool fitted?',
        answers: [{ id: 'fitted', label: 'Tool is fitted', role: 'confirm' }],
        effects: ['motion'],
        safety: { authority: 'person', attended: true, interlocks: [] },
      },
    });
  }
  // The line number goes into the activityId, so one change keeps its identity through its phases,
  // and a change on another line of the program gets a new one.
  if (atc !== undefined && playing && playing.line > 0 && !isOwn) {
    seen.push({
      activityId: `tool-change-run-${playing.line}`,
      componentId: 'tools',
      kind: 'tool-change',
      label: 'Tool change in the program',
      ...ofRun,
      state: 'in-progress',
      steps: toolChangeSteps.map(({ phase, ...step }) => ({
        ...step,
        state: stepState(phase, atc),
      })),
    });
  }
  return seen;
}

/** How the tool changer goes about it, by the phase that it shows. */
export const toolChangeSteps = [
  { id: 'drop', label: 'Drop the tool in its pocket', actor: 'machine', phase: 1 },
  { id: 'pick', label: 'Pick up the next tool', actor: 'machine', phase: 2 },
  { id: 'measure', label: 'Measure it', actor: 'machine', phase: 3 },
] as const;

function stepState(phase: number, shown: number): 'todo' | 'active' | 'done' {
  // A phase outside 1 to 3 matches no step. Dropping and picking then count as done, and measuring
  // is still to do.
  if (shown < 1 || shown > 3) return phase === 3 ? 'todo' : 'done';
  // For a shown phase of 2, the drop is done, the pick is active and the measuring is still to do.
  if (phase === shown) return 'active';
  return phase < shown ? 'done' : 'todo';
}

function alerts({ connection, status, facts }: CarveraMill): MachineAlert[] {
  // Has to come before the status test: a mill held by another app may have no status, and this
  // alert would then be lost.
  if (connection === 'occupied') {
    return [
      {
        code: 'occupied',
        severity: 'warning',
        message: 'Another app is connected to this Carvera. It serves one app at a time.',
        blocks: 'everything',
        remedies: [
          person('Close the Carvera Controller or Makera Studio, then wait for Qiv to reconnect.'),
        ],
      },
    ];
  }
  if (!status) return [];
  const told: MachineAlert[] = [];
  // Doesn't end the list. A halt or an open cover on another model is still told after it.
  if (status.model.model !== 1) {
    told.push({
      code: 'model',
      severity: 'serious',
      message: 'This provider supports the Carvera C1; this machine reports another model.',
      blocks: 'everything',
    });
  }
  if (status.halt !== undefined) told.push(haltAlert(status.halt));
  // Compared with false on purpose: before the first diagnosis the cover is unknown, and that must
  // not raise an alert.
  if (status.playing && facts.diagnose?.coverClosed === false) {
    told.push({
      code: 'cover-open',
      severity: 'warning',
      message:
        'The cover is open and the job keeps running: this machine does not stop on an open cover.',
      blocks: 'nothing',
      remedies: [person('Close the cover, or press Stop.')],
    });
  }
  return told;
}

function haltAlert(code: number): MachineAlert {
  const { label, person: instruction, recovery } = carveraHalt(code);
  // Typed by the recovery, so a new kind of recovery needs its remedies here before it compiles.
  // The order is the order of work: unlock first, then home.
  const ways: Readonly<Record<typeof recovery, readonly MachineRemedy[]>> = {
    unlock: [unlock, home],
    home: [home],
    reset: [person('Restart the machine: hold the main button down. It homes when it starts.')],
    'power-cycle': [person('Switch the machine off, wait, and switch it on again.')],
  };
  // The halt's own instruction, when it has one, is put before the general remedies.
  // unavailabilityOf takes the first remedy of this list, so the order also decides what a refused
  // control suggests.
  return {
    code: `H${code}`,
    severity: recovery === 'power-cycle' ? 'fatal' : 'serious',
    message: label,
    blocks: recovery === 'unlock' || recovery === 'home' ? 'motion' : 'everything',
    remedies: [...(instruction === undefined ? [] : [person(instruction)]), ...ways[recovery]],
  };
}

/**
 * Goes through the manifest rather than a list of its own, so a control or hold declared there
 * always gets an answer. Whether it has effects is passed on, as some rules spare those without.
 */
function availability(mill: CarveraMill): MachineAvailability[] {
  const { actions, holds } = mill.options.manifest;
  return [...actions, ...holds].map(({ componentId, id, effects }) => {
    const why = unavailabilityOf(mill, id, effects.length > 0);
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

const refuse = (message: string, more?: { readonly remedy: MachineRemedy }): Unavailability => ({
  code: 'MACHINE_ACTION_PRECONDITION_FAILED',
  message,
  ...more,
});

/**
 * Gives the first reason that applies, or undefined when the control is open. The order matters: a
 * missing link or a program being sent outranks the rules for single controls.
 */
function unavailabilityOf(
  { status, facts, upload }: CarveraMill,
  id: string,
  hasEffects: boolean,
): Unavailability | undefined {
  if (!status) return { code: 'MACHINE_UNAVAILABLE', message: 'The Carvera is not connected.' };
  // The mill might do it only when it has the program, and nobody expects it any more.
  if (upload) return { code: 'MACHINE_ACTION_BUSY', message: 'A program is being sent.' };
  // Returns in both cases, so none of the later rules can keep a person from answering a mill that
  // waits for a tool.
  if (id === 'interaction.respond') {
    return status.state === 'Tool' ? undefined : refuse('Nothing is waiting for an answer.');
  }
  // Cancelling stays open on another model, as do controls without effects, so a running program
  // can still be ended.
  if (status.model.model !== 1 && hasEffects && id !== 'run.cancel') {
    return refuse('This provider drives the Carvera C1 only.');
  }
  const halt = status.halt === undefined ? undefined : carveraHalt(status.halt);
  // Only these two controls are tried against the halt. When the halt needs a restart or a power
  // cycle, neither would clear it, so the refusal carries the first remedy of the alert instead.
  // For the other recoveries, both stay open.
  if (halt && (id === 'controller.unlock' || id === 'motion.home')) {
    const [instead] = haltAlert(status.halt!).remedies ?? [];
    const isOver = halt.recovery === 'reset' || halt.recovery === 'power-cycle';
    if (isOver) return refuse(`${halt.label}.`, instead && { remedy: instead });
  }
  // Tool 0 is the probe. Any other number, also one that stands for an empty spindle, is refused.
  if (id === 'probe.run' && status.tool.active !== 0) {
    return refuse('The probe is not in the spindle. Change to tool 0 first.');
  }
  // Otherwise it is open to a mill that is at work, for the next step while the last one ends.
  if (id === 'motion.step' && facts.procedures.isAnyInProgress) {
    return { code: 'MACHINE_ACTION_BUSY', message: 'Wait until the machine has finished.' };
  }
  if (id.startsWith('run.') && !facts.run) return refuse('No program is running.');
  if (id === 'run.resume' && status.state !== 'Pause') return refuse('The program is not paused.');
  if (id === 'run.pause' && status.state === 'Wait') return refuse('It is about to pause.');
  // Setting the spindle stays open so that it can be switched off early. The planner in actions.ts
  // refuses to switch it on a second time.
  if (facts.timedSpindle && !['spindle.set', 'controller.reset'].includes(id) && hasEffects) {
    const message = 'The spindle is on a timed run. Switch it off first.';
    return { code: 'MACHINE_ACTION_BUSY', message };
  }
  return undefined;
}

function components({ status, facts }: CarveraMill): ComponentObservation[] {
  if (!status) return [];
  const { spindle, tool, model, feed } = status;
  const at = new Date(facts.statusAt).toISOString();
  // Fixes the time first and gives back a maker of observations. Status and diagnosis arrive
  // separately, so each observation carries the time of the reading it came from.
  const observed =
    (receivedAt: string) =>
    (
      componentId: string,
      group: ComponentObservation['group'],
      value: ComponentValue,
    ): ComponentObservation => ({ componentId, group, receivedAt, value });
  const now = observed(at);
  const told = observed(new Date(facts.diagnoseAt).toISOString());
  const { diagnose, offsets, workOffset, trust, toolLengths } = facts;
  const origin = offsets.get(workOffset);
  // Undefined without spindle data and also for an impossible value. In both cases the temperature
  // is left out and the rest of the spindle stays.
  const temperature = spindle && celsius(spindle.temperature);
  // One row more than the rack holds, because number 0 is the probe. A tool whose length isn't
  // known gets a row without a length, not a length of zero.
  const rows = Array.from({ length: rackTools + 1 }, (_, number) => {
    const length = toolLengths.get(number);
    return {
      tool: number,
      ...(number === 0 && { label: 'Probe' }),
      ...(length !== undefined && { length }),
    };
  });
  // Parts whose data is absent are left out instead of being shown as off or zero: the spindle
  // without spindle data, and the probe, cover and switches without a diagnosis. The feed override
  // is a percentage, so 150 becomes a ratio of 1.5.
  return [
    now('motion', 'position', {
      kind: 'motion',
      position: { work: tidyPosition(status.work), machine: tidyPosition(status.machine) },
      trust,
      workOffset: { id: workOffset, ...(origin && { origin: tidyPosition(origin) }) },
      limits: diagnose?.limits ?? [],
    }),
    now('tools', 'tools', {
      kind: 'tools',
      ...(tool.active >= 0 && { current: tool.active }),
      table: { revision: String(toolLengths.size), capacity: rackTools, rows },
    }),
    ...(spindle
      ? [
          now('spindle', 'accessories', {
            kind: 'spindle',
            mode: spindle.target > 0 ? 'clockwise' : 'off',
            commanded: spindle.target,
            actual: spindle.current,
          }),
          ...(temperature
            ? [
                now('spindle', 'temperature', {
                  kind: 'readings',
                  values: [{ label: 'Temperature', value: temperature }],
                }),
              ]
            : []),
        ]
      : []),
    now('feed', 'state', { kind: 'level', ratio: feed.override / 100 }),
    now('controller', 'state', {
      kind: 'vendor',
      type: 'makera.controller',
      data: { model: model.model, functions: model.functions },
    }),
    ...(diagnose
      ? [
          told('probe', 'inputs', {
            kind: 'probe',
            connected: (status.probeVolts ?? 0) > 0,
            triggered: diagnose.probeTriggered,
          }),
          told('cover', 'inputs', {
            kind: 'interlock',
            state: diagnose.coverClosed ? 'safe' : 'unsafe',
          }),
          ...(['light', 'air', 'vacuum'] as const).map((id) =>
            told(id, 'accessories', { kind: 'switch', on: diagnose[id] }),
          ),
        ]
      : []),
  ];
}

/** What no temperature can be, as a mill without the sensor may tell, is left out. */
function celsius(value: number) {
  const made = createQuantity({
    value,
    unit: 'Cel',
    kind: quantityKinds.temperature,
    space: 'point',
    semanticMode: 'declared-only',
  });
  // A failure becomes undefined instead of an error, so one odd reading can't cost the whole
  // report.
  if (made.status !== 'success' || typeof made.value.value !== 'number') return undefined;
  return { ...made.value, value: made.value.value };
}
