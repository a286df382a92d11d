// Whether a control may be used now. The host asks before it sends, drivers ask again with their own newer
// report, and pages and the agent ask to show what is possible.

import type { MachineDirectoryEntry } from './directory.ts';
import { isMachineFailureCode, type MachineFailureCode } from './failure-codes.ts';
import type {
  MachineAction,
  MachineHold,
  MachineRemedy,
  MachineStatus,
  ObservationBudgets,
} from './manifest.ts';
import {
  isLiveRun,
  withValidity,
  type ComponentObservation,
  type MachineCapabilities,
  type MachineSnapshot,
} from './observations.ts';
import type { MachineRefusal } from './operations.ts';
import { effectiveSafety } from './standard-actions.ts';

/**
 * The question that checkMachineAction answers. The component, the id and the kind pick the
 * control; the rest says who asks, from where, when and with which run in mind.
 */
export interface ActionCheck {
  readonly entry: MachineDirectoryEntry;
  readonly componentId: string;
  /** The id of an action or a hold. */
  readonly action: string;
  /**
   * Counts as 'action' when left out. Actions and holds are looked up in separate lists, so a hold
   * is not found unless its kind is given.
   */
  readonly kind?: 'action' | 'hold';
  /** The run that the caller saw; null when there was none. Without it, any run will do. */
  readonly expectedRunId?: string | null;
  readonly caller: 'agent' | 'person';
  /** The caller stands at the machine. */
  readonly attended: boolean;
  /** Milliseconds since the epoch. */
  readonly now: number;
}

/**
 * A person gets 'available' or a refusal; 'approval-required' is an answer for the agent alone.
 */
export type ActionVerdict =
  | { readonly status: 'available' }
  | { readonly status: 'approval-required' }
  | UnavailableAction;

export interface UnavailableAction extends MachineRefusal {
  readonly status: 'unavailable';
  readonly remedy?: MachineRemedy;
}

/**
 * Goes from lasting reasons to passing ones: whether the control is declared, whether the machine
 * is connected, whether the control was tried, whether the agent may use it at all, and then what
 * the report says. The first reason found is the answer.
 */
export function checkMachineAction(check: ActionCheck): ActionVerdict {
  const { entry, componentId, action: id, kind = 'action', caller, attended, now } = check;
  const { capabilities } = entry.descriptor;
  const control = controlOf(capabilities, { componentId, id, kind });
  if (!control) return undeclared(entry.name, id);
  // This has to come before refusalNow, which judges by the snapshot: for a stale entry that is
  // only what the machine said last.
  if (entry.freshness === 'stale' || entry.snapshot.connection !== 'connected') {
    return unavailable('MACHINE_UNAVAILABLE', 'This machine is not connected.');
  }
  if (control.qualification.status === 'designed' && !entry.testing) {
    return unavailable(
      'MACHINE_ACTION_UNTESTED',
      `“${control.label}” was never seen to work on this machine. Let untested controls be tried first, under “More”.`,
    );
  }
  // The kind of the component can make the safety stricter than the control declares. A component
  // that the capabilities don't list leaves the control's own safety in force.
  const componentKind = capabilities.components.find((one) => one.id === componentId)?.kind;
  const safety = componentKind ? effectiveSafety(control, componentKind) : control.safety;
  // The agent is refused an attended control even when attended is true, because somebody standing
  // there doesn't make the agent a person. This comes before the state checks, as no change of
  // state would help.
  if (caller === 'agent' && (safety.authority === 'person' || safety.attended)) {
    return unavailable(
      'MACHINE_ACTION_PERSON_REQUIRED',
      `Only a person at the machine can use “${control.label}”.`,
    );
  }
  // An undefined run is left out, while null is passed on: null says that the caller saw no run,
  // which refuses an operation control once a run is live.
  const refusal = refusalNow({
    name: entry.name,
    capabilities,
    report: entry.snapshot,
    control,
    ...(check.expectedRunId !== undefined && { expectedRunId: check.expectedRunId }),
    now,
  });
  if (refusal) return refusal;
  // Only people get this far with an attended control. They hear what is wrong with the machine
  // first and that somebody must stand there last.
  if (safety.attended && !attended) {
    return unavailable(
      'MACHINE_ACTION_PERSON_REQUIRED',
      'Somebody has to stand at the machine for this.',
    );
  }
  // A control that declares no effects needs no approval, even for the agent.
  return caller === 'agent' && control.effects.length > 0
    ? { status: 'approval-required' }
    : { status: 'available' };
}

/**
 * Unlike ActionCheck, this has to name the expected run. Null here says that there was none, and
 * leaving the question open isn't possible.
 */
export interface CheckAtSend {
  readonly name: string;
  readonly capabilities: MachineCapabilities;
  /** The session's own report. */
  readonly report: MachineSnapshot;
  /** The manifest's observation groups. */
  readonly observations: ObservationBudgets;
  readonly componentId: string;
  readonly action: string;
  readonly kind: 'action' | 'hold';
  readonly expectedRunId: string | null;
  readonly now: number;
}

/** Checks once more just before a driver sends. Who may use the control, and who stands there, the host decided. */
export function checkMachineActionAtSend(check: CheckAtSend): MachineRefusal | undefined {
  const { name, capabilities, report, observations, componentId, action: id, kind } = check;
  const control = controlOf(capabilities, { componentId, id, kind });
  // The session's components go through withValidity with the manifest's budgets first, because
  // refusalNow leaves out values whose validUntil has passed.
  const refusal = control
    ? refusalNow({
        name,
        capabilities,
        report: { ...report, components: withValidity(report.components, observations) },
        control,
        expectedRunId: check.expectedRunId,
        now: check.now,
      })
    : undeclared(name, id);
  // Only the code and the message go to the driver's side; the status and the remedy are dropped.
  return refusal && { code: refusal.code, message: refusal.message };
}

/** The refusal of the first interlock that isn't safe. */
export function interlockRefusal(
  { components }: Pick<MachineSnapshot, 'components'>,
  capabilities: Pick<MachineCapabilities, 'components'>,
  interlocks: readonly string[],
): MachineRefusal | undefined {
  // An interlock that nobody reports counts as open, just like one with another state. With
  // interlocks door and lid and only door reported safe, lid is the one refused. An empty list
  // refuses nothing.
  const open = interlocks.find(
    (id) =>
      !components.some(
        ({ componentId, value }) =>
          componentId === id && value.kind === 'interlock' && value.state === 'safe',
      ),
  );
  if (open === undefined) return undefined;
  const label = capabilities.components.find(({ id }) => id === open)?.label ?? open;
  return {
    code: 'MACHINE_ACTION_INTERLOCK',
    message: `${label} is not safe. Make the ${label.toLowerCase()} safe at the machine.`,
  };
}

type Control = MachineAction | MachineHold;

/**
 * Both the component and the id have to match, since two components can have a control with the
 * same id.
 */
function controlOf(
  { actions, holds }: MachineCapabilities,
  { componentId, id, kind }: { componentId: string; id: string; kind: 'action' | 'hold' },
): Control | undefined {
  const controls: readonly Control[] = kind === 'action' ? actions : holds;
  return controls.find((one) => one.componentId === componentId && one.id === id);
}

interface Moment {
  readonly name: string;
  readonly capabilities: MachineCapabilities;
  readonly report: MachineSnapshot;
  readonly control: Control;
  readonly expectedRunId?: string | null;
  readonly now: number;
}

/** Why the machine can't take the control as it stands: the nearest reason first. */
function refusalNow(moment: Moment): UnavailableAction | undefined {
  const { capabilities, report, control } = moment;
  // Availability is what the machine itself says about a control. No entry for this control is no
  // objection, and the other checks still decide.
  const told = report.availability.find(
    (one) => one.componentId === control.componentId && one.id === control.id,
  );
  // Each ?? moves on only when the check before it found nothing. The interlocks are read from the
  // fresh values alone, so a 'safe' that has expired no longer counts as safe.
  return (
    wrongRun(moment) ??
    // The machine's own reason says more than that of its state.
    (told?.state === 'unavailable' ? refusalOf(told) : undefined) ??
    wrongState(moment) ??
    unknownValue(moment) ??
    asUnavailable(
      interlockRefusal(fresh(report, moment.now), capabilities, control.safety.interlocks),
    )
  );
}

function wrongRun({ name, report, control, expectedRunId }: Moment) {
  const run = isLiveRun(report.run) ? report.run : undefined;
  // A control without a scope field is treated as 'idle', so it is refused while a run is live.
  const scope = 'scope' in control ? control.scope : 'idle';
  if (scope === 'idle' && run) {
    const what = run.program ? `“${run.program.name}”` : 'a program';
    return unavailable('MACHINE_ACTION_RUN_ACTIVE', `${name} is running ${what}.`);
  }
  // Without a live run the expected run isn't compared. A caller that saw a run which has since
  // ended is refused only for an operation control.
  if (!run) {
    return scope === 'operation'
      ? unavailable('MACHINE_ACTION_PRECONDITION_FAILED', `${name} runs no program.`)
      : undefined;
  }
  // With run r2 live, an expected r1 is refused for any control that gets here. Null is refused
  // only for scope 'operation', and undefined accepts whichever run is live.
  const isAnother = typeof expectedRunId === 'string' && expectedRunId !== run.runId;
  if (isAnother || (scope === 'operation' && expectedRunId === null)) {
    return unavailable(
      'MACHINE_ACTION_PRECONDITION_FAILED',
      `${name} runs another program by now. Look at it again first.`,
    );
  }
  return undefined;
}

/**
 * The Record type demands words for each MachineStatus, so a status added there doesn't compile
 * until it has some here.
 */
const stateWords: Readonly<Record<MachineStatus, string>> = {
  ready: 'ready',
  active: 'at work',
  held: 'on hold',
  alarm: 'in alarm',
  unknown: 'in a state that nobody knows',
};

function wrongState({ name, report, control }: Moment): UnavailableAction | undefined {
  const { status, reason } = report.state;
  if (control.when.includes(status)) return undefined;
  // For a machine named Mill that is active, with 'ready' and 'held' allowed, the message reads
  // “Mill is at work; it has to be ready or on hold.”
  const wanted = control.when.map((state) => stateWords[state]).join(' or ');
  // Takes the first remedy of the first alert that blocks something. If that alert has none, later
  // alerts aren't searched and the refusal carries no remedy.
  const remedy = report.alerts.find(({ blocks }) => blocks !== 'nothing')?.remedies?.[0];
  return unavailable(
    'MACHINE_ACTION_PRECONDITION_FAILED',
    `${name} is ${stateWords[status]}${reason === undefined ? '' : ` (${reason})`}; it has to be ${wanted}.`,
    remedy,
  );
}

function unknownValue({ capabilities, report, control, now }: Moment) {
  const { components } = fresh(report, now);
  // The requirements are checked in their declared order, and the first one that fails gives the
  // message. An expired value is gone from the fresh components and so counts as unknown.
  for (const { componentId, group, trusted } of control.requires) {
    const observed = components.find(
      (one) => one.componentId === componentId && one.group === group,
    );
    const label =
      capabilities.components.find(({ id }) => id === componentId)?.label ?? componentId;
    if (!observed) {
      return unavailable(
        'MACHINE_ACTION_PRECONDITION_FAILED',
        `The ${group} of “${label}” isn’t known right now.`,
      );
    }
    if (trusted && !isTrusted(observed)) {
      // The message can speak of position because isTrusted fails for motion values only. Homing
      // is offered as the remedy only if the machine declares it, on whichever component that is.
      const home = capabilities.actions.find(({ id }) => id === 'motion.home');
      return unavailable(
        'MACHINE_ACTION_PRECONDITION_FAILED',
        `The machine doesn’t know where it is.${home ? ' Home it first.' : ''}`,
        home && { type: 'action', componentId: home.componentId, action: home.id },
      );
    }
  }
  return undefined;
}

function isTrusted({ value }: ComponentObservation): boolean {
  return value.kind !== 'motion' || value.trust === 'homed' || value.trust === 'kept';
}

function fresh(
  { components }: Pick<MachineSnapshot, 'components'>,
  now: number,
): Pick<MachineSnapshot, 'components'> {
  // A value still holds in the very millisecond of its validUntil, and one without a validUntil
  // doesn't expire. A time that can't be parsed gives NaN, which fails the comparison, so that
  // value is dropped.
  return {
    components: components.filter(
      ({ validUntil }) => validUntil === undefined || Date.parse(validUntil) >= now,
    ),
  };
}

function refusalOf({
  code,
  message,
  remedy,
}: {
  readonly code: string;
  readonly message: string;
  readonly remedy?: MachineRemedy;
}): UnavailableAction {
  // The machine may give a code that isn't one of ours. It then becomes a failed precondition, but
  // the machine's message and remedy are kept.
  return isMachineFailureCode(code)
    ? unavailable(code, message, remedy)
    : unavailable('MACHINE_ACTION_PRECONDITION_FAILED', message, remedy);
}

const undeclared = (name: string, id: string): UnavailableAction =>
  unavailable('MACHINE_ACTION_UNDECLARED', `${name} has no control “${id}” there.`);

const asUnavailable = (refusal: MachineRefusal | undefined) =>
  refusal && unavailable(refusal.code, refusal.message);

function unavailable(
  code: MachineFailureCode,
  message: string,
  remedy?: MachineRemedy,
): UnavailableAction {
  // The remedy key is left out rather than set to undefined when there is none.
  return { status: 'unavailable', code, message, ...(remedy && { remedy }) };
}
