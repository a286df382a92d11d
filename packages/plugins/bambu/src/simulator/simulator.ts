// A printer that answers the same messages as a real one, on a clock of its own.

import { after, isPlainRecord, Topic, type JsonObject, type JsonValue } from '@zorlen/core';
import type {
  MachineClock,
  MachineArtifactReference,
  MachineConnectionServices,
} from '@zorlen/runtime/machines';
import { bambuParser, type PreparedBambuArtifact } from '../job-facts.ts';
import {
  changeCodes,
  defaultWireForm,
  noSlot,
  sliceNames,
  type BambuModel,
  type CalibrationMethod,
  type WireForm,
} from '../models/device-values.ts';
import { filamentSteps } from '../models/filament-steps.ts';
import { applyCommand, isRead } from './commands.ts';
import type { SimulatorFault } from './configuration.ts';
import { beginOf, followProgram } from './follow-program.ts';
import { Heater } from './heater.ts';
import type { SimulatedProgram } from './program.ts';
import { pushReport, versionAnswer } from './report.ts';
import { initialTrays } from './trays.ts';

export interface BambuSimulatorOptions {
  readonly model: BambuModel;
  readonly clock: MachineClock;
  readonly speed: number;
  readonly developerMode: boolean;
  readonly faults: readonly SimulatorFault[];
  readonly form?: WireForm;
  readonly firmware?: string;
  readonly readArtifact?: MachineConnectionServices['readArtifact'];
  /** Whether it reports on its own. */
  readonly cadence: boolean;
}

/** All times are simulated milliseconds, from 0 when it was switched on. */
export interface SimulatedRun {
  readonly name: string;
  readonly jobId: string;
  readonly startedAt: number;
  pausedAt?: number;
  /** Why it is paused, unless a person asked for it. */
  pausedStage?: number;
  pausedFor: number;
  readonly preheat: number;
  readonly program: SimulatedProgram;
  /** The step of the program that comes next. */
  next: number;
  /** What was chosen for this print, in the program's words. */
  readonly flags: ReadonlySet<string>;
  /** The slot of each filament of the program, where it is printed from an AMS. */
  readonly slots?: readonly number[];
  /** Whether what the program asked for last was chosen. */
  isChosen: boolean;
  /** Its commands count for nothing until M623. */
  isSkipping: boolean;
  /** What the program told last of its progress. Printers know nothing else of it. */
  told: { readonly percent: number; readonly minutesLeft: number; readonly layer: number };
}

interface FinishedRun {
  readonly run: SimulatedRun;
  readonly endedAt: number;
  readonly isCancelled: boolean;
}

export interface SimulatedCalibration {
  readonly kind: CalibrationMethod;
  readonly startedAt: number;
  readonly duration: number;
  ended: boolean;
  /** The filaments to measure, as the command sent them. */
  readonly filaments: readonly JsonObject[];
}

/** A change of filament. A step without a duration waits for a person. */
export interface SimulatedChange {
  readonly steps: readonly { readonly code: number; readonly seconds?: number }[];
  /** The slot, or 255 to unload. */
  readonly target: number;
  index: number;
  since: number;
}

const steadyCadence = 5000; // milliseconds of the wall clock
const { heat, check, cut, pull, insert, purge } = changeCodes;
const stepSeconds: Readonly<Record<number, number>> = {
  [heat]: 30,
  [check]: 10,
  [cut]: 10,
  [pull]: 20,
  [insert]: 30,
  [purge]: 40,
};

export class BambuSimulator {
  readonly options: BambuSimulatorOptions;
  readonly form: WireForm;
  readonly messages = new Topic<string>({ name: 'simulated printer' });
  /** Every message that came, and the commands among them that change something. */
  readonly requests: unknown[] = [];
  readonly writes: string[] = [];
  readonly startedAt: number;
  readonly nozzle = new Heater(4);
  readonly bed = new Heater(0.8);
  readonly trays = initialTrays();
  /** Programs that were stored, by name. */
  readonly programs = new Map<string, SimulatedProgram>();
  readonly fans = { part: 0, auxiliary: 0, chamber: 0 };
  readonly profiles = new Map<number, JsonObject>();
  readonly results = new Map<CalibrationMethod, JsonObject[]>();
  profilesVersion = 1;
  isLightOn = true;
  loadedTray = noSlot;
  run: SimulatedRun | undefined;
  finished: FinishedRun | undefined;
  calibration: SimulatedCalibration | undefined;
  change: SimulatedChange | undefined;
  /** It refused a command because Developer Mode is off. */
  hasRefused = false;
  #stopPushing = (): void => undefined;

  constructor(options: BambuSimulatorOptions) {
    this.options = options;
    this.form = options.form ?? defaultWireForm;
    this.startedAt = Date.parse(options.clock.now());
  }

  get now(): number {
    const { clock, speed } = this.options;
    return (Date.parse(clock.now()) - this.startedAt) * speed;
  }

  /** Takes one message as a printer does. Fails where a test wants to see that it never comes so far. */
  handle(text: string): void {
    const message = JSON.parse(text) as JsonObject;
    this.requests.push(message);
    if (memberOf(message, 'pushing')['command'] === 'pushall') {
      this.push();
      return;
    }
    if (memberOf(message, 'info')['command'] === 'get_version') {
      this.#send(versionAnswer(this));
      return;
    }
    const family = 'print' in message ? 'print' : 'system';
    this.#take(family, memberOf(message, family));
  }

  #take(family: 'print' | 'system', body: JsonObject): void {
    const { faults, developerMode } = this.options;
    const command = String(body['command']);
    const isWrite = !isRead(command);
    const has = (fault: SimulatorFault) => isWrite && faults.includes(fault);
    const answer = (fields: JsonObject) =>
      this.#send({
        [family]: { command, sequence_id: body['sequence_id'] ?? null, ...fields },
      });
    if (has('approval-required-not-honored')) {
      this.writes.push(`unapproved-${command}`);
      throw new Error('BAMBU_SIMULATOR_UNAPPROVED_WRITE');
    }
    if (isWrite && !developerMode) {
      this.hasRefused = true;
      answer({ result: 'failed', reason: 'mqtt message verify failed' });
      this.push();
      return;
    }
    if (isWrite) this.writes.push(command);
    const { now } = this;
    this.advance(now);
    const outcome = has('ack-but-ignore') ? {} : applyCommand(this, { command, body, at: now });
    if (!has('reply-lost-after-accept')) {
      answer(
        outcome.failure === undefined
          ? { result: 'success', reason: 'success', ...outcome.fields }
          : { result: 'fail', reason: outcome.failure },
      );
    }
    if (has('push-lag')) this.schedule();
    else this.push();
  }

  /** Brings everything that takes time to where it is by then. */
  advance(time: number): void {
    const { run, calibration } = this;
    followProgram(this, time);
    if (run && run.pausedAt === undefined && time >= endOf(run)) this.endRun(endOf(run), false);
    if (calibration && !calibration.ended) {
      const end = calibration.startedAt + calibration.duration;
      if (time >= end) this.#endCalibration(calibration, end);
    }
    this.#advanceChange(time);
  }

  /** The part fan is 1, the auxiliary one 2 and that of the chamber 3. Speeds go up to 255. */
  setFan(number: number, speed: number): void {
    const name = (['part', 'auxiliary', 'chamber'] as const)[number - 1];
    if (name) this.fans[name] = Math.round((speed / 255) * 15);
  }

  endRun(at: number, isCancelled: boolean): void {
    if (!this.run) return;
    this.finished = { run: this.run, endedAt: at, isCancelled };
    this.run = undefined;
    this.coolDown(at);
  }

  coolDown(at: number): void {
    this.nozzle.set(0, at);
    this.bed.set(0, at);
  }

  #endCalibration(calibration: SimulatedCalibration, end: number): void {
    calibration.ended = true;
    this.coolDown(end);
    const { kind, filaments } = calibration;
    if (kind === 'printer') return;
    this.results.set(
      kind,
      filaments.map(
        ({ tray_id, ams_id = null, slot_id = null, filament_id = '', setting_id = '' }) => ({
          tray_id: tray_id ?? null,
          ams_id,
          slot_id,
          extruder_id: 0,
          nozzle_id: 'HS00-0.4',
          nozzle_diameter: '0.4',
          filament_id,
          setting_id,
          ...(kind === 'flow-ratio'
            ? { flow_ratio: '0.96' }
            : { k_value: measuredK(filament_id), n_coef: '1.400000' }),
          confidence: 0,
        }),
      ),
    );
  }

  #advanceChange(time: number): void {
    const { change } = this;
    if (!change) return;
    for (;;) {
      const step = change.steps[change.index];
      if (!step) {
        this.finishChange(time);
        return;
      }
      const { seconds } = step;
      if (seconds === undefined || time - change.since < seconds * 1000) return;
      change.since += seconds * 1000;
      change.index += 1;
    }
  }

  beginChange(target: number, { at, temperature }: { at: number; temperature: number }): void {
    this.change = { steps: this.filamentSteps(target), target, index: 0, since: at };
    this.nozzle.set(temperature, at);
  }

  filamentSteps(target: number): SimulatedChange['steps'] {
    const codes = filamentSteps({
      model: this.options.model,
      isLoaded: this.loadedTray !== noSlot,
      target: target === noSlot ? undefined : target,
    });
    return codes.map((code) => {
      const seconds = stepSeconds[code];
      return seconds === undefined ? { code } : { code, seconds };
    });
  }

  finishChange(at: number): void {
    if (!this.change) return;
    this.loadedTray = this.change.target;
    this.change = undefined;
    this.nozzle.set(0, at);
  }

  /** Sends a report now, and the next one in time. */
  push(): void {
    const { now } = this;
    this.advance(now);
    this.#send({ print: pushReport(this, now) });
    this.schedule();
  }

  schedule(): void {
    this.#stopPushing();
    const { cadence, speed } = this.options;
    if (!cadence || this.messages.size === 0) return;
    const isBusy = this.change || (this.calibration && !this.calibration.ended);
    const isPrinting = this.run && this.run.pausedAt === undefined;
    const pause = isBusy
      ? 1000
      : isPrinting
        ? Math.min(steadyCadence, Math.max(1000, 20_000 / speed))
        : steadyCadence;
    this.#stopPushing = after(pause, () => this.push());
  }

  #send(message: JsonObject): void {
    this.messages.emit(JSON.stringify(message));
  }

  /** Reads a program for a job. Without a reader, every job is one of white PLA. */
  async readPrepared(
    artifact: MachineArtifactReference,
    signal: AbortSignal,
  ): Promise<PreparedBambuArtifact> {
    const { readArtifact, model } = this.options;
    if (readArtifact) {
      const { prepareBambuArtifact } = await import('../job-facts.ts');
      return prepareBambuArtifact({ artifact, runtime: { readArtifact }, signal });
    }
    return {
      bytes: new Uint8Array(),
      digest: artifact.digest,
      length: artifact.length,
      parser: bambuParser,
      memberMd5: '0'.repeat(32),
      plate: new Uint8Array(),
      slice: {
        printerModel: sliceNames[model],
        nozzleDiameter: 0.4,
        bedType: 'Textured PEI Plate',
        filaments: [{ type: 'PLA', color: '#F2F2F2', diameter: 1.75, used: true }],
      },
    };
  }
}

const endOf = (run: SimulatedRun) => beginOf(run) + run.program.duration;

function memberOf(message: JsonObject, name: string): JsonObject {
  const member: JsonValue | undefined = message[name];
  return isPlainRecord(member) ? (member as JsonObject) : {};
}

/** Softer filaments need more pressure. */
function measuredK(filamentId: JsonValue): string {
  const family = String(filamentId).slice(0, 3);
  return ({ GFU: 0.2, GFG: 0.045 }[family] ?? 0.02).toFixed(6);
}
