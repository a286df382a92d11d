import { durationOf, isEqual, isJsonObject, type JsonObject, type JsonValue } from '@zorlen/core';
import {
  isLiveRun,
  type ComponentValue,
  type MachineComponent,
  type MachineDirectoryEntry,
  type MachineJob,
  type MachineOperationRecord,
  type MachineRemedy,
  type MachineRun,
} from '@zorlen/runtime/machines';
import type { Quantity } from '@zorlen/types';
import { showUnit } from '../parameters/typed-number.ts';
import { labelOf, type ParameterField } from './parameter-fields.ts';
import type { MachineStop } from './stops.ts';

export const stateWords = {
  ready: 'Ready',
  active: 'Working',
  held: 'On hold',
  alarm: 'Alarm',
  unknown: 'Unknown',
} as const;

/** How a machine is, in a word or two. The jobs tell what runs on one that can't say it since Qiv has started anew. */
export function stateOf(
  entry: MachineDirectoryEntry,
  jobs: readonly MachineJob[] = [],
): {
  readonly kind: keyof typeof stateWords | 'away';
  readonly words: string;
  /** Whether a program may run there of which nothing is heard. */
  readonly isLost: boolean;
} {
  const { freshness, snapshot } = entry;
  const isLost = isOutOfSight(entry) && mayRun(entry, jobs);
  if (freshness || snapshot.connection === 'disconnected') {
    return {
      kind: 'away',
      words: isLost ? 'Not connected, may still run' : 'Not connected',
      isLost,
    };
  }
  const { reason } = snapshot.state;
  // While a paused program has its bit changed, the router drives to its places, and a hand may be near.
  const isMoving =
    snapshot.run?.state === 'paused' &&
    snapshot.activities.some(({ state }) => state === 'in-progress');
  const status = snapshot.state.status === 'held' && isMoving ? 'active' : snapshot.state.status;
  if (isLost) return { kind: status, words: 'In use elsewhere, may still run', isLost };
  const word = snapshot.connection === 'occupied' ? 'In use elsewhere' : stateWords[status];
  return { kind: status, words: reason === undefined ? word : `${word}: ${reason}`, isLost };
}

/** What became of a stop, in a word or two. */
export const wordsOfStop = ({ isLate }: MachineStop): string =>
  isLate ? 'Stop not confirmed' : 'Stopping …';

/** What people have to know of a stop that didn't get through; nothing while it may. */
export function warningOfStop({
  name,
  isLate,
  isRepeated,
  refusal,
}: MachineStop): string | undefined {
  if (!isLate) return undefined;
  const again = isRepeated ? ' It was still at work, so Qiv has sent the stop once more.' : '';
  const why = refusal === undefined ? '' : ` ${refusal}`;
  return `${name} hasn’t confirmed the stop. If it still moves, stop it at the machine.${again}${why}`;
}

/** Whether a program that was running when it was seen last may not have ended yet. */
function mayRun(
  { machineId, snapshot: { run, observedAt } }: MachineDirectoryEntry,
  jobs: readonly MachineJob[],
): boolean {
  if (isLiveRun(run) && !isLongOver(observedAt, run.progress.remaining)) return true;
  return jobs.some(
    (job) =>
      job.machineId === machineId &&
      isRunning(job) &&
      !isLongOver(job.updatedAt, job.program.estimatedDuration),
  );
}

/** Printers are mostly off. What ended there while Qiv was closed mustn't be warned of until the next print. */
const isLongOver = (seenAt: string, rest = 0) =>
  Date.now() > Date.parse(seenAt) + 2 * rest + DAY_MILLISECONDS;

const DAY_MILLISECONDS = 24 * 60 * 60 * 1000;

/**
 * Whether a machine tells nothing of itself, so that all that is known of it is how it was last. One whose link breaks may
 * hold on to the old link for a while, and seems to be in use elsewhere.
 */
export const isOutOfSight = ({ freshness, snapshot }: MachineDirectoryEntry): boolean =>
  freshness !== undefined || snapshot.connection !== 'connected';

const runWords = {
  starting: 'is starting',
  running: 'is running',
  paused: 'is paused',
  finishing: 'is finishing',
  completed: 'has ended',
  cancelled: 'was cancelled',
  failed: 'has failed',
  unknown: 'may be running',
} as const;

const SILENT_MILLISECONDS = 8000; // some printers at work tell something every five seconds only

export const wordsOfSilence = (milliseconds: number): string | undefined =>
  milliseconds < SILENT_MILLISECONDS ? undefined : `Last heard ${durationOf(milliseconds)} ago`;

/** `silence` takes the place of the time that is left, which stands still while nothing is heard. */
export function wordsOfRun(run: MachineRun, silence?: string): string {
  const { program, state, paused, progress, stage, delivery } = run;
  const isSentOnly = delivery === 'streamed'; // the machine may still have to run some of it
  const facts = [
    paused?.reason,
    stage,
    ...progress.counters.map(
      ({ label, current, total }) =>
        `${label}${isSentOnly ? ' sent' : ''} ${current}${total === undefined ? '' : `/${total}`}`,
    ),
    silence ??
      (isLiveRun(run) && progress.remaining !== undefined
        ? `${durationOf(progress.remaining)} left`
        : undefined),
  ].filter((fact) => fact !== undefined);
  return [`${program?.name ?? 'A program'} ${runWords[state]}`, ...new Set(facts)].join(' · ');
}

/** People know a program by the name of its job, not by that of the file on the machine. */
export const nameOfRun = (
  { runId, program }: MachineRun,
  jobs: readonly MachineJob[],
): string | undefined =>
  jobs.find(({ run }) => run?.runId === runId)?.program.name ?? program?.name;

/** "21 min left of plate.gcode.3mf", as far as it is known. */
export function wordsOfRest(entry: MachineDirectoryEntry, jobs: readonly MachineJob[]): string {
  const { run } = entry.snapshot;
  if (isOutOfSight(entry) || !isLiveRun(run)) return '';
  const { remaining } = run.progress;
  const time = remaining === undefined ? undefined : `${durationOf(remaining)} left`;
  return [time, nameOfRun(run, jobs)].filter((words) => words !== undefined).join(' of ');
}

const number = new Intl.NumberFormat(undefined, {
  maximumFractionDigits: 2,
  useGrouping: false, // "12,000 rpm" would be 12 to many
});

function wordsOfQuantity({ value, unit }: Quantity): string {
  const shown = typeof value === 'number' ? number.format(value) : value;
  return unit.code === '1' ? shown : `${shown} ${showUnit(unit.code)}`;
}

/** A component's value as people read it; nothing for what has no words. */
export function wordsOfValue(
  value: ComponentValue,
  { units = [] }: Pick<MachineComponent, 'units'>,
): string | undefined {
  switch (value.kind) {
    case 'switch':
      return value.on ? 'On' : 'Off';
    case 'level':
      return `${Math.round(value.ratio * 100)} %`;
    case 'option':
      return value.option;
    case 'readings':
      return value.values
        .map(({ label, value: read, target }) => {
          const aim = target ? ` → ${wordsOfQuantity(target)}` : '';
          return `${label} ${wordsOfQuantity(read)}${aim}`;
        })
        .join(', ');
    case 'interlock':
      return { safe: 'Safe', unsafe: 'Not safe', unknown: 'Unknown' }[value.state];
    case 'motion': {
      const { position, trust, workOffset } = value;
      const axes = Object.entries(position.work).map(
        ([axis, at]) => `${axis.toUpperCase()} ${number.format(at)}`,
      );
      const isKnown = trust === 'homed' || trust === 'kept';
      return `${axes.join('  ')} (${workOffset.id}${isKnown ? '' : ', not homed'})`;
    }
    case 'spindle':
      return value.mode === 'off' ? 'Off' : `${number.format(value.commanded)} rpm`;
    case 'tools':
      if (value.current !== undefined) return `Tool ${value.current}`;
      return value.table.capacity === 0 ? 'Not known' : 'No tool'; // only a changer knows that it holds none
    case 'probe':
      return value.triggered ? 'Touches' : value.connected ? 'Connected' : 'Not connected';
    case 'material-system':
      return value.slots
        .flatMap(({ slot, material, remainingPercent }) => {
          const isInUse = isEqual(slot, value.current);
          if (!material && !isInUse) return [];
          const unit = units.find(({ id }) => id === slot.unitId);
          const label = unit?.slots.find(({ id }) => id === slot.slotId)?.label ?? slot.slotId;
          const notes = [isInUse && 'in use', wordsOfRemaining(remainingPercent)].filter(Boolean);
          const facts = [
            label,
            material?.materialType,
            notes.length > 0 && `(${notes.join(', ')})`,
          ];
          return facts.filter(Boolean).join(' ');
        })
        .join(', ');
    case 'vendor':
      return undefined;
  }
}

/** How much of a spool is left, where its machine tells. Of a spool that it can't recognise it may say 0. */
export const wordsOfRemaining = (percent = 0): string | undefined =>
  percent === 0 ? undefined : `${number.format(percent)} % left`;

const operationWords = {
  planned: 'is about to be sent',
  sending: 'is being sent',
  accepted: 'done',
  rejected: 'refused',
  confirming: 'sent, waiting for its effect',
  attention: 'nobody knows whether it was done: look at the machine',
} as const;

const kindWords = {
  action: 'Control',
  transfer: 'Sending a program',
  start: 'Starting a program',
  stop: 'Stop',
  hold: 'Held control',
} as const;

/** What became of something that was asked of a machine. */
export function wordsOfOperation(operation: MachineOperationRecord): string {
  const { action, kind, state, receipt } = operation;
  const why = receipt?.status === 'rejected' ? `: ${receipt.message}` : '';
  return `${action?.label ?? kindWords[kind]}: ${operationWords[state]}${why}`;
}

/** What clears a problem, when it is nothing that a button does. */
export function wordsOfRemedy(remedy: MachineRemedy): string | undefined {
  if (remedy.type === 'action') return undefined;
  return remedy.type === 'person' ? remedy.instruction : remedy.consequence;
}

const jobWords = {
  preparing: 'The machine looks at it',
  'awaiting-approval': 'Waits for you',
  transferring: 'On its way to the machine',
  starting: 'Is being started',
  confirming: 'Sent, waiting for the machine to begin',
  unknown: 'Nobody knows whether it began: look at the machine',
  'awaiting-start': 'Press start at the machine',
  started: 'Runs',
  failed: 'Failed',
  rejected: 'Refused',
  withdrawn: 'Withdrawn',
} as const;

const outcomeWords = {
  running: 'Runs',
  completed: 'Done',
  cancelled: 'Cancelled',
  failed: 'Failed on the machine',
  interrupted: 'Interrupted: the connection was lost',
  unknown: 'Ended, nobody knows how',
} as const;

/** How far a program is. Of one that ran when its machine was lost, nobody knows. */
export function wordsOfJob(job: MachineJob, isLost = false): string {
  const { state, run, failure } = job;
  if (isLost && isRunning(job)) return 'May still run';
  if (state === 'started' && run) return outcomeWords[run.outcome];
  return failure ? `${jobWords[state]}: ${failure.message}` : jobWords[state];
}

/** The same of one that has ended, with what was told beforehand that it needs. */
export function wordsOfEnded(job: MachineJob): string {
  const { program, run } = job;
  const { estimatedDuration: time, facts } = program;
  const needs =
    run?.outcome === 'completed'
      ? [time === undefined ? undefined : durationOf(time), wordsOfFact(facts['filamentWeight'])]
      : [];
  return [wordsOfJob(job), ...needs].filter((words) => words !== undefined).join(' · ');
}

const isRunning = ({ state, run }: MachineJob) => state === 'started' && run?.outcome === 'running';

/** Whether the job has ended, one way or another. */
export const isOver = ({ state, run }: MachineJob) =>
  state === 'failed' ||
  state === 'rejected' ||
  state === 'withdrawn' ||
  (state === 'started' && run !== undefined && run.outcome !== 'running');

/** What would run, and how: its time, what its maker tells of it, and what was chosen. */
export function wordsOfFacts(
  { program, configuration }: MachineJob,
  fields: readonly ParameterField[],
): readonly { readonly label: string; readonly words: string }[] {
  // Filaments are told by their slots, and nobody reads "#F2F2F2". What the model was sliced from has a place of its own.
  const { process: _, extents, colors: __, sources: ___, warnings: ____, ...facts } = program.facts;
  const rows: { readonly label: string; readonly words: string }[] = [];
  const tell = (label: string, value: JsonValue | undefined): void => {
    const words = wordsOfFact(value);
    if (words !== undefined) rows.push({ label, words });
  };
  if (program.estimatedDuration !== undefined) {
    tell('Time', durationOf(program.estimatedDuration));
  }
  tell('From the zero', wordsOfExtents(extents));
  const fieldNames = new Set(fields.map(({ name }) => name));
  for (const [name, value] of Object.entries(facts)) {
    if (!fieldNames.has(name)) tell(labelOf(name), value);
  }
  // A program needn't do what was chosen.
  const values: Readonly<Record<string, JsonValue>> = {
    ...(configuration as JsonObject),
    ...facts,
  };
  for (const { name, label, input } of fields) {
    const value = values[name];
    const choice =
      input.kind === 'choice' ? input.choices.find((one) => one.value === value) : undefined;
    tell(label, choice?.title ?? value);
  }
  return rows;
}

/** How far a milling program goes along each axis. */
function wordsOfExtents(extents: JsonValue | undefined): string | undefined {
  if (!isJsonObject(extents)) return undefined;
  const reaches = Object.entries(extents)
    .toSorted()
    .flatMap(([axis, reach]) => {
      const { min, max } = isJsonObject(reach) ? reach : {};
      if (typeof min !== 'number' || typeof max !== 'number') return [];
      return `${axis.toUpperCase()} ${number.format(min)} to ${number.format(max)}`;
    });
  return reaches.length > 0 ? `${reaches.join(', ')} mm` : undefined;
}

/** Names of programs that people know by another one. */
const knownAs: Readonly<Record<string, string>> = { '@zorlen/slicer reference': 'Qiv' };

function wordsOfFact(value: JsonValue | undefined): string | undefined {
  if (typeof value === 'number') return number.format(value);
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'string') return knownAs[value] ?? (value || undefined);
  const items = Array.isArray(value) ? value.map(nameOfTool) : [];
  const isList = items.length > 0 && items.every((item) => typeof item !== 'object');
  return isList ? items.join(', ') : undefined;
}

const nameOfTool = (item: JsonValue): JsonValue =>
  isJsonObject(item) && typeof item['number'] === 'number' ? `T${item['number']}` : item;
