// What the mill does by itself after a command, followed by its statuses.

import type { MachineActivity } from '@zorlen/runtime/machines';
import { carveraHalt } from '../device-values.ts';
import type { CarveraStatus } from '../link/lines.ts';

export interface ProcedureStep {
  readonly id: string;
  readonly label: string;
  readonly actor: 'machine' | 'person';
  /** What the tool changer shows during it. */
  readonly phase?: number;
}

export interface NewProcedure {
  readonly activityId: string;
  readonly componentId: string;
  /** "before-program" is what the mill does before the first line of a program. */
  readonly kind: string;
  readonly label: string;
  readonly runId?: string;
  readonly operationId?: string;
  readonly steps: readonly ProcedureStep[];
  /** Whether a status shows that it is over; else it is over when the mill rests again. */
  readonly isDone?: (status: CarveraStatus) => boolean;
}

export interface Procedure extends NewProcedure {
  /** Milliseconds since the epoch, as all times here. */
  readonly started: number;
  state: 'in-progress' | 'succeeded' | 'failed' | 'unknown';
  /** The step that runs. */
  index: number;
  hasBeenBusy: boolean;
  endedAt?: number;
  message?: string;
  /** What is said of its end if the mill halts, once it was told to stop. */
  stopMessage?: string;
}

const SHOWS_WITHIN = 2000; // milliseconds; a command that takes less may never be seen at work
const activityRetention = 30_000;
const MAX_SHOWN = 8;

export const isIdle = ({ state, atc }: CarveraStatus) => state === 'Idle' && atc === undefined;

/** Every command that the mill was given, and how far it is. */
export class Procedures {
  #all: Procedure[] = [];

  begin(procedure: NewProcedure, now: number): Procedure {
    const begun: Procedure = {
      ...procedure,
      started: now,
      state: 'in-progress',
      index: 0,
      hasBeenBusy: false,
    };
    this.#all.push(begun);
    return begun;
  }

  get isAnyInProgress(): boolean {
    return this.#all.some(({ state }) => state === 'in-progress');
  }

  advance(status: CarveraStatus, now: number): void {
    for (const one of this.#all) {
      if (one.state === 'in-progress') advance(one, status, now);
    }
  }

  /** The mill was told to stop: if it halts, that is why. */
  stopping(message: string): void {
    for (const one of this.#all) one.stopMessage = message;
  }

  /** Ends what is in progress. */
  failAll(message: string, now: number): void {
    for (const one of this.#all) endProcedure(one, 'failed', now, message);
  }

  activities(now: number): MachineActivity[] {
    this.#all = this.#all.filter(
      ({ endedAt }) => endedAt === undefined || now - endedAt <= activityRetention,
    );
    return this.#all.slice(-MAX_SHOWN).map(activityOf);
  }
}

/** The first end is kept. */
export function endProcedure(
  procedure: Procedure,
  state: Exclude<Procedure['state'], 'in-progress'>,
  now: number,
  message?: string,
): void {
  if (procedure.state !== 'in-progress') return;
  procedure.state = state;
  procedure.endedAt = now;
  if (message !== undefined) procedure.message = message;
}

function advance(procedure: Procedure, status: CarveraStatus, now: number): void {
  const { steps, index, kind, started, isDone } = procedure;
  if (status.state === 'Alarm') {
    const label = status.halt === undefined ? 'The machine halted' : carveraHalt(status.halt).label;
    endProcedure(procedure, 'failed', now, procedure.stopMessage ?? `${label}.`);
    return;
  }
  procedure.hasBeenBusy ||= !isIdle(status);
  const { atc } = status;
  const shown = steps.findIndex((step, at) => at >= index && step.phase === atc);
  if (atc !== undefined && shown >= 0) procedure.index = shown;
  const hasEnded = isDone
    ? procedure.hasBeenBusy && isDone(status)
    : isIdle(status) && (procedure.hasBeenBusy || now - started > SHOWS_WITHIN);
  if (hasEnded) {
    procedure.index = steps.length;
    endProcedure(procedure, 'succeeded', now);
  } else if (
    kind === 'before-program' &&
    procedure.hasBeenBusy &&
    isIdle(status) &&
    !status.playing
  ) {
    endProcedure(procedure, 'failed', now, 'Stopped before the program began.');
  }
}

function activityOf(procedure: Procedure): MachineActivity {
  const { activityId, componentId, kind, label, runId, operationId } = procedure;
  const { state, steps, index, message } = procedure;
  const stepState = (at: number) => {
    if (at < index) return 'done';
    if (state === 'in-progress') return at === index ? 'active' : 'todo';
    return state === 'succeeded' ? 'done' : 'todo';
  };
  return {
    activityId,
    componentId,
    kind,
    label,
    ...(runId !== undefined && { runId }),
    ...(operationId !== undefined && { operationId }),
    state,
    steps: steps.map(({ id, label: title, actor }, at) => ({
      id,
      label: title,
      actor,
      state: stepState(at),
    })),
    progress: Math.min(1, index / Math.max(1, steps.length)),
    ...(message !== undefined && { message }),
  };
}
