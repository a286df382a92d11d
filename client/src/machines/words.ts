import {
  isLiveRun,
  type ComponentValue,
  type MachineDirectoryEntry,
  type MachineOperationRecord,
  type MachineRemedy,
  type MachineRun,
} from '@zorlen/runtime/machines';
import type { Quantity } from '@zorlen/types';
import { showUnit } from '../parameters/typed-number.ts';

const stateWords = {
  ready: 'Ready',
  active: 'Working',
  held: 'On hold',
  alarm: 'Alarm',
  unknown: 'Unknown',
} as const;

/** How a machine is, in a word or two. */
export function stateOf({ freshness, snapshot }: MachineDirectoryEntry): {
  readonly kind: keyof typeof stateWords | 'away';
  readonly words: string;
} {
  if (freshness || snapshot.connection === 'disconnected') {
    return { kind: 'away', words: 'Not connected' };
  }
  const { status, reason } = snapshot.state;
  const word = snapshot.connection === 'occupied' ? 'In use elsewhere' : stateWords[status];
  return { kind: status, words: reason === undefined ? word : `${word}: ${reason}` };
}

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

export function wordsOfRun(run: MachineRun): string {
  const { program, state, paused, progress, stage } = run;
  const facts = [
    paused?.reason,
    stage,
    ...progress.counters.map(
      ({ label, current, total }) => `${label} ${current}${total === undefined ? '' : `/${total}`}`,
    ),
    isLiveRun(run) && progress.remaining !== undefined
      ? `${durationOf(progress.remaining)} left`
      : undefined,
  ].filter((fact) => fact !== undefined);
  return [`${program?.name ?? 'A program'} ${runWords[state]}`, ...facts].join(' · ');
}

function durationOf(milliseconds: number): string {
  const minutes = Math.round(milliseconds / 60_000);
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}

const number = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 });

function wordsOfQuantity({ value, unit }: Quantity): string {
  return `${typeof value === 'number' ? number.format(value) : value} ${showUnit(unit.code)}`;
}

/** A component's value as people read it; nothing for what has no words. */
export function wordsOfValue(value: ComponentValue): string | undefined {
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
      return value.current === undefined ? 'No tool' : `Tool ${value.current}`;
    case 'probe':
      return value.triggered ? 'Touches' : value.connected ? 'Connected' : 'Not connected';
    case 'material-system':
      return value.slots
        .flatMap(({ slot, material }) =>
          material ? `${slot.slotId} ${material.materialType}` : [],
        )
        .join(', ');
    case 'vendor':
      return undefined;
  }
}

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
