import { OperationReceipts, type MachineRun } from '@zorlen/runtime/machines';
import {
  isWorkOffset,
  MILLIMETRES_PER_INCH,
  type Position,
  type WorkOffset,
} from '@zorlen/runtime/machines/gcode';
import type { CarveraDiagnose, CarveraStatus } from '../link/lines.ts';
import { endProcedure, isIdle, Procedures, type Procedure } from './procedures.ts';
import { runOf } from './run-report.ts';

/** A program that the mill plays. */
export interface CarveraRun {
  readonly runId: string;
  readonly origin: 'qiv' | 'external';
  readonly name?: string;
  /** How many lines it has. */
  readonly lines?: number;
  readonly startedAt: number;
  /** How Qiv ended the run. */
  endedBy?: 'stop' | 'cancel';
  /** Who paused it from Qiv. */
  pausedBy?: 'person' | 'agent';
}

/** A start that was sent, and that the mill has not shown yet. */
export interface PendingStart {
  readonly runId: string;
  readonly name: string;
  readonly lines: number;
  readonly procedure: Procedure;
  /** Nobody waits for the start any more. */
  isUnconfirmed: boolean;
}

export type Trust = 'unknown' | 'lost' | 'homed' | 'kept';

const SHOWS_WITHIN = 2000; // milliseconds
const endedRetention = 5 * 60_000; // whoever watches the job has seen its end by then

/**
 * What is known of a mill, from what it has said. It outlives connections: the mill goes on when the network
 * fails, and its program is still the one that was started here.
 */
export class MillFacts {
  status: CarveraStatus | undefined;
  statusAt = 0;
  trust: Trust = 'unknown';
  /** How much longer each tool is than the one that the work zero was set with, in millimetres. */
  readonly toolLengths = new Map<number, number>();
  /** How often somebody was asked to fit a tool. */
  toolWaits = 0;
  readonly offsets = new Map<string, Position>();
  workOffset: WorkOffset = 'G54';
  firmware = 'unknown';
  externalRuns = 0;
  ended: MachineRun | undefined;
  endedAt = 0;
  /** Where the last program left the tool, in machine coordinates, when it wasn't done. */
  stoppedHeight: number | undefined;
  readonly procedures = new Procedures();
  readonly receipts = new OperationReceipts();
  #diagnose: CarveraDiagnose | undefined;
  #diagnoseAt = 0;
  #isRestarting = false;
  #run: CarveraRun | undefined;
  #pendingStart: PendingStart | undefined;
  #timedSpindle: { readonly sentAt: number; hasBeenBusy: boolean } | undefined;

  get diagnose(): CarveraDiagnose | undefined {
    return this.#diagnose;
  }

  get diagnoseAt(): number {
    return this.#diagnoseAt;
  }

  /** The mill was told to restart, and homes by itself. */
  get isRestarting(): boolean {
    return this.#isRestarting;
  }

  get run(): Readonly<CarveraRun> | undefined {
    return this.#run;
  }

  get pendingStart(): Readonly<PendingStart> | undefined {
    return this.#pendingStart;
  }

  /** The spindle turns for a time that the mill itself counts. */
  get timedSpindle(): { readonly sentAt: number } | undefined {
    return this.#timedSpindle;
  }

  /** Nothing that an earlier link said is current any more. */
  onOpened(): void {
    this.status = undefined;
    if (this.trust === 'homed') this.trust = 'kept';
  }

  onDropped(now: number): void {
    if (this.#pendingStart?.isUnconfirmed) this.#forgetStart(now);
  }

  onStatus(status: CarveraStatus, now: number): void {
    const before = this.status;
    this.status = status;
    this.statusAt = now;
    this.#judgeTrust(status, before);
    this.#learnToolLength(status, before);
    if (status.state === 'Tool' && before?.state !== 'Tool') this.toolWaits += 1;
    this.#followSpindle(status, now);
    this.#judgeStart(status, now);
    this.#followRun(status, before, now);
    this.procedures.advance(status, now);
  }

  onDiagnose(diagnose: CarveraDiagnose, now: number): void {
    this.#diagnose = diagnose;
    this.#diagnoseAt = now;
  }

  // What Qiv has told the mill to do. The mill's next words decide what came of it.

  restarting(): void {
    this.#isRestarting = true;
  }

  spindleTimed(sentAt: number): void {
    this.#timedSpindle = { sentAt, hasBeenBusy: false };
  }

  spindleStopped(): void {
    this.#timedSpindle = undefined;
  }

  paused(by: 'person' | 'agent'): void {
    if (this.#run) this.#run.pausedBy = by;
  }

  resumed(): void {
    if (this.#run) delete this.#run.pausedBy;
  }

  ending(by: 'stop' | 'cancel'): void {
    if (this.#run) this.#run.endedBy = by;
  }

  starting(start: PendingStart): void {
    this.#pendingStart = start;
  }

  /** Nobody waits for the start any more. */
  startUnconfirmed(start: PendingStart): void {
    start.isUnconfirmed = true;
  }

  startFailed(start: PendingStart): void {
    if (this.#pendingStart === start) this.#pendingStart = undefined;
  }

  /** Takes a line that the mill has written. */
  onText(line: string): void {
    const offset = /^\[(G5[4-9]):([-\d.]+),([-\d.]+),([-\d.]+)/.exec(line);
    if (offset) {
      const [, name, ...numbers] = offset;
      // They come in the units of the mill's reports.
      const scale = this.status?.model.inches ? MILLIMETRES_PER_INCH : 1;
      const [x = 0, y = 0, z = 0] = numbers.map((number) => Number(number) * scale);
      if ([x, y, z].every(Number.isFinite)) this.offsets.set(name!, { x, y, z });
    } else if (line.startsWith('[G')) {
      const name = /\bG5[4-9]\b/.exec(line)?.[0];
      if (name !== undefined && isWorkOffset(name)) this.workOffset = name;
    }
    const version = /version\s*[=:]\s*(\S+)/i.exec(line)?.[1];
    if (version !== undefined) this.firmware = version.slice(0, 256);
  }

  /** The run that ended last, for as long as it is told. */
  endedRun(now: number): MachineRun | undefined {
    if (now - this.endedAt > endedRetention) this.ended = undefined;
    return this.ended;
  }

  #judgeTrust(status: CarveraStatus, before: CarveraStatus | undefined): void {
    if (status.state === 'Alarm') {
      if (this.trust !== 'unknown') this.trust = 'lost';
      this.#isRestarting = false;
      return;
    }
    const hasHomed = before?.state === 'Home' && status.state !== 'Home';
    const hasRestarted = this.#isRestarting && status.state === 'Idle' && status.halt === undefined;
    if (!hasHomed && !hasRestarted) return;
    this.trust = 'homed';
    this.#isRestarting = false;
  }

  #learnToolLength({ tool, atc, state }: CarveraStatus, before: CarveraStatus | undefined): void {
    const { active, lengthOffset } = tool;
    if (active < 0 || atc !== undefined || state === 'Alarm') return;
    const known = this.toolLengths.get(active) ?? lengthOffset;
    this.toolLengths.set(active, lengthOffset);
    // A tool that was neither changed nor measured is as long as before: the zero was set with another one.
    if (before?.tool.active !== active || before.atc !== undefined) return;
    for (const [other, length] of this.toolLengths) {
      if (other !== active) this.toolLengths.set(other, length + lengthOffset - known);
    }
  }

  #followSpindle({ state }: CarveraStatus, now: number): void {
    const timedSpindle = this.#timedSpindle;
    if (!timedSpindle) return;
    const isOver = timedSpindle.hasBeenBusy || now - timedSpindle.sentAt > SHOWS_WITHIN;
    if (state === 'Alarm' || (state === 'Idle' && isOver)) this.#timedSpindle = undefined;
    else if (state !== 'Idle') timedSpindle.hasBeenBusy = true;
  }

  #judgeStart(status: CarveraStatus, now: number): void {
    if (!this.#pendingStart?.isUnconfirmed || status.playing) return;
    if (isIdle(status) || status.state === 'Alarm') this.#forgetStart(now);
  }

  #forgetStart(now: number): void {
    const message = 'The machine did not show the run starting.';
    if (this.#pendingStart) endProcedure(this.#pendingStart.procedure, 'unknown', now, message);
    this.#pendingStart = undefined;
  }

  #followRun(status: CarveraStatus, before: CarveraStatus | undefined, now: number): void {
    const { run, pendingStart } = this;
    if (status.playing && !run) {
      const startedAt = now - status.playing.elapsed * 1000;
      if (pendingStart) {
        const { runId, name, lines } = pendingStart;
        this.#run = { runId, name, lines, origin: 'qiv', startedAt };
        this.#pendingStart = undefined;
      } else {
        this.externalRuns += 1;
        const runId = `external-${this.externalRuns}-${now}`;
        this.#run = { runId, origin: 'external', startedAt };
      }
    } else if (!status.playing && run) {
      const endedAt = new Date(now).toISOString();
      const state = outcomeOf(run, status, before);
      const { stage: _, paused: __, ...last } = runOf(run, before); // it waits for nothing any more
      this.ended = { ...last, state, endedAt };
      this.stoppedHeight = state === 'completed' ? undefined : status.machine.z;
      this.endedAt = now;
      this.#run = undefined;
    }
  }
}

const LAST_PERCENT = 99; // the mill rounds down, and the last lines pass between two reports

function outcomeOf(
  { endedBy }: CarveraRun,
  { state, halt }: CarveraStatus,
  before: CarveraStatus | undefined,
): 'cancelled' | 'failed' | 'completed' | 'unknown' {
  const isHalted = state === 'Alarm' || halt !== undefined;
  const percent = before?.playing?.percent;
  // A stop halts the mill. One that never got there has ended nothing.
  const hasStopped = isHalted || (percent !== undefined && percent < LAST_PERCENT);
  if (endedBy === 'cancel' || (endedBy === 'stop' && hasStopped)) return 'cancelled';
  if (isHalted) return 'failed';
  return percent !== undefined && percent >= LAST_PERCENT ? 'completed' : 'unknown';
}
