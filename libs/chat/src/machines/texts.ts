// What the model reads of machines. Its instructions and later calls refer to these words, so they stay as they are.

import {
  checkMachineAction,
  fffProcessOf,
  type ComponentValue,
  type MachineAcceptedContainer,
  type MachineAction,
  type MachineDirectoryEntry,
  type MachineJob,
  type MachineOutcome,
  type MachineProgramSummary,
  type MachineRemedy,
  type MachineRun,
  type UnavailableAction,
} from '@zorlen/runtime/machines';
import { durationOf, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { Quantity } from '@zorlen/types';

/**
 * Serves both as the answer to an empty machine list and as the error when a tool needs a machine
 * and none is bound.
 */
export const noMachineText =
  'No machine is bound. The person adds one in the Machines panel, with “Find machines”.';

/**
 * Returns a fragment, not a sentence: callers put it after words such as "to recover:" or "Clears
 * with" and see to the closing stop.
 */
export function remedyText(
  remedy: MachineRemedy,
  { descriptor }: Pick<MachineDirectoryEntry, 'descriptor'>,
): string {
  switch (remedy.type) {
    case 'person':
      return `a person: ${remedy.instruction}`;
    case 'stop':
      return `Stop the machine (stop_machine): ${remedy.consequence}`;
    case 'action': {
      const { componentId, action, parameters } = remedy;
      // Both the component and the action id must match. An action that isn't declared gives
      // undefined, and the text below then falls back to the bare action id.
      const declared = descriptor.capabilities.actions.find(
        (one) => one.componentId === componentId && one.id === action,
      );
      // An action meant for people is told by its panel label, without the tool call, so the model
      // isn't pointed to a call that it can't make alone.
      if (declared && isForPeople(declared)) {
        return `a person: “${declared.label}” in the Machines panel`;
      }
      // Parameters follow the action id as JSON: { feed: 100 } adds ` {"feed":100}` before the
      // closing bracket.
      const values = parameters ? ` ${JSON.stringify(parameters)}` : '';
      return `${declared?.label ?? action} (machine_action ${componentId} ${action}${values})`;
    }
  }
}

/**
 * Adds a full stop only where the text lacks an end mark: "Door open" becomes "Door open.", while
 * "Door open!" stays.
 */
const asSentence = (text: string) => (/[.!?]$/.test(text) ? text : `${text}.`);

/**
 * Motion and position are named in every outcome; spindle, beam and heaters only when they aren't
 * 'none'. Any position other than 'kept' is told as possibly lost.
 */
export function outcomeText(
  outcome: MachineOutcome,
  entry: Pick<MachineDirectoryEntry, 'descriptor'>,
): string {
  const { motion, spindle, emission, heaters, position, recovery } = outcome;
  const parts = [
    `motion ${motion}`,
    ...(spindle === 'none' ? [] : [`spindle ${spindle}`]),
    ...(emission === undefined || emission === 'none' ? [] : [`beam ${emission}`]),
    ...(heaters === 'none' ? [] : [`heaters ${heaters}`]),
    position === 'kept' ? 'position kept' : 'position may be lost',
  ];
  // Recovery is a sequence of steps, so the order of the array is kept and the steps are joined
  // with "then".
  const remedies = recovery.map((remedy) => remedyText(remedy, entry)).join(', then ');
  // With no remedies the joined text is empty, so the && yields an empty string and the whole
  // recovery clause drops out, leaving just the full stop.
  return `Leaves ${parts.join(', ')}${remedies && `; to recover: ${remedies}`}.`;
}

/**
 * A container with extensions a and b reads "id (a, b)"; without any, the id stands alone and no
 * empty brackets appear.
 */
export const containerText = ({ contract, extensions = [] }: MachineAcceptedContainer) =>
  extensions.length > 0 ? `${contract.id} (${extensions.join(', ')})` : contract.id;

/** What only a person can vouch for before a program starts. */
function confirmationsOf({ descriptor }: Pick<MachineDirectoryEntry, 'descriptor'>): string[] {
  const { jobs } = descriptor.capabilities;
  // The empty list joins to an empty string, which jobsText and jobQuestion use as the sign to
  // leave out their confirmation clause.
  if (jobs.type !== 'supported') return [];
  const labels = jobs.attestations.map(({ label }) => label);
  // Attendance isn't among the declared attestations, so it is added as one more point at the end.
  return jobs.safety.attended ? [...labels, 'they are at the machine'] : labels;
}

function jobsText(entry: Pick<MachineDirectoryEntry, 'descriptor'>): string {
  const { jobs } = entry.descriptor.capabilities;
  if (jobs.type !== 'supported') return 'Jobs: this machine takes none from Qiv.';
  const { accepts, delivery, start } = jobs;
  // Any delivery other than 'stored' is told as streamed, and below, any start other than 'remote'
  // as begun at the machine.
  const sent = delivery === 'stored' ? 'sent whole' : 'streamed';
  const begins =
    start === 'remote'
      ? 'started by Qiv once a person accepts it'
      : 'started by a person at the machine';
  const confirmations = confirmationsOf(entry).join('; ');
  // Stays an empty string when there is nothing to confirm, so the sentence can append it without
  // a condition.
  const confirms = confirmations && `; the person confirms: ${confirmations}`;
  const containers = accepts.map(containerText).join(', ');
  return `Jobs (request_job): accepts ${containers}; ${sent}, then ${begins}${confirms}.`;
}

/**
 * Takes a ratio, not a percentage, and rounds to whole numbers: 0.256 gives 26%, and 0.996 already
 * reads 100%.
 */
const percentage = (ratio: number) => `${Math.round(ratio * 100)}%`;

/**
 * Lists just the unit codes that are shown with another sign; quantityText prints a code that is
 * missing here as it stands.
 */
const units: Readonly<Record<string, string>> = { Cel: '°C', deg: '°' };

const quantityText = ({ value, unit }: Quantity) => `${value} ${units[unit.code] ?? unit.code}`;

export function runText(run: MachineRun): string {
  const { runId, program, state, paused, progress, stage, origin } = run;
  const { fraction, counters, remaining } = progress;
  // The reason is optional: without it the text ends after who paused, as in " (paused by
  // machine)".
  const pause = paused
    ? ` (paused by ${paused.by}${paused.reason === undefined ? '' : `: ${paused.reason}`})`
    : '';
  // A counter without a total shows its current value alone: "Layer 5" instead of "Layer 5/20".
  const counted = counters.map(
    ({ label, current, total }) => `${label} ${current}${total === undefined ? '' : `/${total}`}`,
  );
  // The tests are for undefined, not for falsy values, so a fraction of 0 still shows as "0%" and
  // isn't mistaken for an unknown one.
  const facts = [
    ...(fraction === undefined ? [] : [percentage(fraction)]),
    ...counted,
    ...(remaining === undefined ? [] : [`${durationOf(remaining)} left`]),
  ];
  // Joined without a separator because each piece brings its own leading comma or semicolon. The
  // last piece supplies the full stop in both cases.
  return [
    `Run ${runId}: ${program?.name ?? 'program'} ${state}${pause}`,
    ...facts.map((fact) => `, ${fact}`),
    stage === undefined ? '' : `; ${stage}`,
    origin === 'external' ? '; not started from Qiv.' : '.',
  ].join('');
}

/** What an action takes, from its JSON Schema: "{feed: number mm/min 1..3000}". */
export function parameterSignature(schema: JsonValue | undefined): string {
  // Covers a missing schema as well as the boolean schemas that JSON Schema allows; neither says
  // anything about the shape.
  if (!isPlainRecord(schema)) return 'value';
  const { oneOf, anyOf, type, properties, required, items, minimum, maximum } = schema;
  // Alternatives are looked at before anything else, so a type or properties standing beside oneOf
  // or anyOf don't show. Each variant goes through this same function.
  const variants = oneOf ?? anyOf;
  if (Array.isArray(variants)) {
    return variants.map((variant) => parameterSignature(variant as JsonValue)).join(' | ');
  }
  // Tests for the key and not its value, so that a const of null, false or 0 is still printed.
  if ('const' in schema) return JSON.stringify(schema['const']);
  if (Array.isArray(schema['enum'])) {
    return schema['enum'].map((value) => JSON.stringify(value)).join('|');
  }
  // An object without properties gives '{}', which actionLine compares against to recognise an
  // action that takes nothing. Keys that aren't in required get a question mark, and nested
  // members are described recursively.
  if (type === 'object') {
    const isRequired = (key: string) => Array.isArray(required) && required.includes(key);
    const members = Object.entries((properties ?? {}) as JsonObject).map(
      ([key, member]) => `${key}${isRequired(key) ? '' : '?'}: ${parameterSignature(member)}`,
    );
    return `{${members.join(', ')}}`;
  }
  // An array without items reads 'value[]', since the recursive call receives undefined.
  if (type === 'array') return `${parameterSignature(items as JsonValue)}[]`;
  if (type === 'number' || type === 'integer') {
    const unit = schema['x-qiv-unit'];
    // A range is printed only if both ends are numbers: 1 and 3000 give "1..3000", whereas a
    // minimum alone is left out.
    const isBounded = typeof minimum === 'number' && typeof maximum === 'number';
    const bounds = isBounded ? ` ${minimum}..${maximum}` : '';
    return `number${typeof unit === 'string' ? ` ${unit}` : ''}${bounds}`;
  }
  // A type given as a list, such as string or null, isn't a string here and so reads 'value'.
  return typeof type === 'string' ? type : 'value';
}

/**
 * Either condition is enough: an action under the agent's authority still counts as one for people
 * if somebody must attend it.
 */
const isForPeople = ({ safety }: MachineAction) => safety.authority === 'person' || safety.attended;

/**
 * Builds one line of the action list in machineText: ids first, as machine_action needs them, then
 * meaning, what it leaves behind and whether it can be used now.
 */
function actionLine(action: MachineAction, entry: MachineDirectoryEntry, now: number): string {
  const { componentId, id, label, configuration, consequence, description, outcome } = action;
  const signature = parameterSignature(configuration.legacyProjection.inputSchema);
  // The signature matters only to a caller, so it is left out for actions that people carry out
  // and for those without parameters.
  const takes = isForPeople(action) || signature === '{}' ? '' : ` ${signature}`;
  // The consequence wins over the description when both exist; actionQuestion makes the same
  // choice, so the model and the person read the same meaning.
  const meaning = consequence ?? description;
  return [
    `- ${componentId} ${id}${takes}: ${label}.`,
    ...(meaning === undefined ? [] : [meaning]),
    ...(outcome ? [outcomeText(outcome, entry)] : []),
    availabilityText(action, entry, now),
  ].join(' ');
}

function availabilityText(
  { componentId, id: action }: MachineAction,
  entry: MachineDirectoryEntry,
  now: number,
): string {
  // Asks for an agent with nobody attending, as the machine_action tool does before it sends. That
  // call also passes the run it expects, so its verdict is the one that counts.
  const verdict = checkMachineAction({
    entry,
    componentId,
    action,
    now,
    caller: 'agent',
    attended: false,
  });
  switch (verdict.status) {
    case 'available':
      return 'You may use it now.';
    case 'approval-required':
      return 'Needs a person’s approval; you may ask.';
    case 'unavailable': {
      // This refusal gets one fixed sentence; the verdict's own message and remedy are left out to
      // keep the list short.
      if (verdict.code === 'MACHINE_ACTION_PERSON_REQUIRED') return 'A person at the machine only.';
      return `Unavailable: ${asSentence(verdict.message)}${clearsWith(verdict, entry, ' Clears')}`;
    }
  }
}

/**
 * The result starts with a space so that it can be appended straight to a sentence, and it is
 * empty when the verdict names no remedy.
 */
const clearsWith = (
  { remedy }: Pick<UnavailableAction, 'remedy'>,
  entry: MachineDirectoryEntry,
  begin: ' Clears' | ' It clears',
) => (remedy ? `${begin} with ${asSentence(remedyText(remedy, entry))}` : '');

/** The question that is put to the person before the agent uses a control. */
export function actionQuestion(
  { label, consequence, description, outcome }: MachineAction,
  parameters: JsonValue,
  entry: MachineDirectoryEntry,
): string {
  // Empty parameters are left out, so the person reads "Home on …?" and not "Home ({}) on …?".
  const hasParameters = isPlainRecord(parameters) && Object.keys(parameters).length > 0;
  const values = hasParameters ? ` (${JSON.stringify(parameters)})` : '';
  const meaning = consequence ?? description;
  return [
    `${label}${values} on ${entry.name}?`,
    ...(meaning === undefined ? [] : [meaning]),
    ...(outcome ? [outcomeText(outcome, entry)] : []),
  ].join(' ');
}

/**
 * Turns a verdict into the tool's answer. The code is passed on unchanged and the message is
 * worded for the model, adding the remedy when there is one.
 */
export function refusedAction(verdict: UnavailableAction, entry: MachineDirectoryEntry) {
  const { code, message } = verdict;
  const clears = clearsWith(verdict, entry, ' It clears');
  const text =
    code === 'MACHINE_ACTION_PERSON_REQUIRED'
      ? `${message} Ask the person to do it at the machine.${clears}`
      : `Nothing was sent: ${message}${clears}`;
  return { status: 'refused', code, message: text } as const;
}

/**
 * Used twice in jobQuestion: for the verb, and through its keys as the list of processes that have
 * a verb.
 */
const verbs: Readonly<Record<string, string>> = {
  fff: 'Print',
  milling: 'Cut',
  laser: 'Cut',
};

/** What the person decides of a program in the Machines panel. */
export function jobQuestion(
  program: MachineProgramSummary,
  entry: MachineDirectoryEntry,
  {
    simulated,
    statedPlate,
  }: { readonly simulated: boolean; readonly statedPlate?: string | undefined },
): string {
  const { processes } = entry.descriptor.capabilities;
  // A program of process 'other' borrows the first process of the machine that has a verb: on a
  // machine with laser it is asked as "Cut". If none matches, the verb falls back to "Run".
  const process =
    program.facts.process === 'other'
      ? processes.find(({ type }) => type in verbs)?.type
      : program.facts.process;
  const { layers } = program.facts;
  // Layers count only when the program itself is fff, not when the process was borrowed from the
  // machine above.
  const facts = [
    ...(program.facts.process === 'fff' && typeof layers === 'number' ? [`${layers} layers`] : []),
    ...(program.estimatedDuration === undefined ? [] : [durationOf(program.estimatedDuration)]),
  ].join(', ');
  // Finds nothing when the machine has no fff process or the stated id isn't one of its plates;
  // the sentence about the plate is then left out.
  const plate = fffProcessOf(entry.descriptor.capabilities)?.bed.plates.find(
    ({ id }) => id === statedPlate,
  );
  const confirmations = confirmationsOf(entry).join('; ');
  // Put together from whole sentences, each dropped if it has nothing to say. A program of 120
  // layers and 65 minutes reads "Print box on …? 120 layers, 1 h 5 min." before the plate and the
  // confirmations.
  return [
    `${simulated ? 'Simulated: ' : ''}${verbs[process ?? ''] ?? 'Run'} ${program.name} on ${entry.name}?`,
    ...(facts ? [`${facts}.`] : []),
    ...(plate
      ? [`On the ${plate.label}, as stated; ${entry.name} does not report its plate.`]
      : []),
    ...(confirmations ? [`Accept it in the Machines panel, confirming: ${confirmations}.`] : []),
  ].join(' ');
}

/** The value of a component, by its kind. */
function componentText(value: ComponentValue): string {
  switch (value.kind) {
    case 'switch':
      return value.on ? 'on' : 'off';
    case 'level':
      return percentage(value.ratio);
    case 'option':
      return value.option;
    case 'readings':
      // The arrow separates what is read from what is aimed at, as in "Bed 58 °C → 60 °C"; without
      // a target just the reading is shown.
      return value.values
        .map(({ label, value: read, target }) => {
          return `${label} ${quantityText(read)}${target ? ` → ${quantityText(target)}` : ''}`;
        })
        .join(', ');
    case 'interlock':
      return value.state;
    case 'motion': {
      // Gives work coordinates together with the id of their offset, because the numbers mean
      // little without it. How far the position can be trusted comes first, and pressed limits are
      // added only if there are some.
      const { position, trust, workOffset, limits } = value;
      const axes = Object.entries(position.work).map(([axis, at]) => `${axis}=${at}`);
      const pressed = limits.length > 0 ? `; limits pressed ${limits.join(',')}` : '';
      return `position ${trust}; work ${axes.join(' ')} (${workOffset.id})${pressed}`;
    }
    case 'spindle':
      // The speed is the commanded one, which need not be what the spindle has reached.
      return value.mode === 'off' ? 'off' : `${value.mode} ${value.commanded} rpm`;
    case 'tools': {
      // Compared with undefined so that a tool numbered 0 isn't told as no tool.
      const tool = value.current === undefined ? 'no tool' : `tool ${value.current}`;
      return `${tool}; ${value.table.rows.length} in the table`;
    }
    case 'probe':
      return `${value.connected ? 'connected' : 'not connected'}${value.triggered ? ', triggered' : ''}`;
    case 'material-system':
      return value.slots
        .map(({ slot, state, material, remainingPercent }) => {
          const color = material?.color === undefined ? '' : ` ${material.color}`;
          // Material is named only for a loaded slot, even if the entry holds one for a slot in
          // another state. The remaining percentage is independent of that and shows whenever it
          // is known, 0 included.
          const loaded = state === 'loaded' && material ? ` ${material.materialType}${color}` : '';
          const left = remainingPercent === undefined ? '' : ` ${remainingPercent}% left`;
          return `${slot.unitId}/${slot.slotId} ${state}${loaded}${left}`;
        })
        .join('; ');
    case 'vendor':
      return value.type;
  }
}

/**
 * The order matters: a stale entry reads as not connected whatever its snapshot says, and a
 * machine in use elsewhere is told as such before its own status is looked at.
 */
function stateText({ freshness, snapshot }: MachineDirectoryEntry): string {
  if (freshness === 'stale' || snapshot.connection === 'disconnected') return 'not connected';
  if (snapshot.connection === 'occupied') return 'in use by another program';
  const { status, reason } = snapshot.state;
  return reason === undefined ? status : `${status}: ${reason}`;
}

/**
 * The leading "- " is two characters long, and machineText cuts exactly those off to use the line
 * as its title.
 */
const listLine = (entry: MachineDirectoryEntry) => {
  const { machineId, name, descriptor } = entry;
  return `- ${machineId}: ${name} (${descriptor.vendor} ${descriptor.model}), ${stateText(entry)}`;
};

export function machineListText(entries: readonly MachineDirectoryEntry[]): string {
  if (entries.length === 0) return noMachineText;
  return ['Bound machines:', ...entries.map(listLine)].join('\n');
}

/** Names the machines within a refusal. */
export const machineNames = (entries: readonly MachineDirectoryEntry[]) =>
  entries.map(({ machineId, name }) => `${machineId} (${name})`).join(', ') || 'none';

/**
 * States without an entry here need no next step, and jobLine then ends without the "next:"
 * clause.
 */
const nextSteps: Partial<Record<MachineJob['state'], string>> = {
  'awaiting-approval': 'a person accepts it in the Machines panel',
  'awaiting-start': 'a person presses start at the machine',
  confirming: 'Qiv waits for the machine to begin',
  unknown: 'a person looks whether the machine began',
};

function jobLine({ jobId, program, state, run, failure }: MachineJob): string {
  const next = nextSteps[state];
  // Once a job has started and has a run, the outcome of that run says more than the word
  // 'started' and takes its place.
  const how = state === 'started' && run ? `run ${run.outcome}` : state;
  const why = failure ? `: ${failure.message}` : '';
  return `- ${jobId}: ${program.name}, ${how}${why}${next === undefined ? '' : `; next: ${next}`}`;
}

/**
 * Cuts the list from its front, which shows the latest jobs only as long as the caller passes them
 * newest first; nothing here sorts them.
 */
const SHOWN_JOBS = 3;

/** All that the agent can know of one machine. The newest of its jobs comes first. */
export function machineText(
  entry: MachineDirectoryEntry,
  jobs: readonly MachineJob[],
  now: number,
): string {
  const { descriptor, snapshot } = entry;
  const { components, actions, holds, stop } = descriptor.capabilities;
  const { run } = snapshot;
  // Its job bears the name that people know, and the machine that of a file.
  const program = jobs.find((job) => run && job.run?.runId === run.runId)?.program ?? run?.program;
  // Falls back to the id, so a component that is in the snapshot but not in the descriptor still
  // gets a line.
  const labelOf = (componentId: string) =>
    components.find(({ id }) => id === componentId)?.label ?? componentId;
  // Leaves out the title along with the lines, so the model never reads a heading with nothing
  // beneath it.
  const section = (title: string, lines: readonly string[]) =>
    lines.length > 0 ? [title, ...lines] : [];
  // An alert without a severity counts as a warning. Its remedies are alternatives and are joined
  // with "or", unlike the recovery steps of an outcome, which follow one another.
  const alerts = snapshot.alerts.map(({ severity = 'warning', message, remedies = [] }) => {
    const clears = remedies.map((remedy) => remedyText(remedy, entry)).join(', or ');
    return `- ${severity}: ${asSentence(message)}${clears && ` Clears with ${asSentence(clears)}`}`;
  });
  // The run is copied with the program found above, so the snapshot itself stays unchanged. If
  // neither the job nor the run names a program, runText says "program".
  return [
    listLine(entry).slice(2),
    ...(run ? [runText({ ...run, ...(program && { program }) })] : []),
    ...section('Alerts:', alerts),
    ...section(
      'In progress:',
      snapshot.activities.map(({ label, state, awaiting }) => {
        // Waiting for a person comes before the state, because it tells the model what has to
        // happen next.
        return `- ${label}: ${awaiting ? `waits for a person: ${awaiting.label}` : state}`;
      }),
    ),
    ...section(
      entry.freshness === 'stale' ? 'As it was last:' : 'Components:',
      snapshot.components.map(
        ({ componentId, value }) =>
          `- ${componentId} (${labelOf(componentId)}): ${componentText(value)}`,
      ),
    ),
    ...section(
      'Actions (machine_action):',
      actions.map((action) => actionLine(action, entry, now)),
    ),
    ...section(
      'Held by a person at the machine only:',
      holds.map(({ componentId, id, label }) => `- ${componentId} ${id}: ${label}.`),
    ),
    `Stop (stop_machine), always allowed: ${outcomeText(stop, entry)}`,
    jobsText(entry),
    ...section('Latest jobs:', jobs.slice(0, SHOWN_JOBS).map(jobLine)),
  ].join('\n');
}
