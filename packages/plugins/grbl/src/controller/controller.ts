import { after, CodedError, every, messageOf, onAbort, Topic } from '@zorlen/core';
import {
  OperationReceipts,
  type ActionConfirmation,
  type ByteStream,
  type MachineConnectionServices,
  type MachineManifest,
  type MachineReceipt,
} from '@zorlen/runtime/machines';
import {
  isWorkOffset,
  linearAxes,
  origin,
  type Position,
  positionOf,
  type Travel,
  type WorkOffset,
} from '@zorlen/runtime/machines/gcode';
import { GrblActivity, type ActivityFacts } from '../procedures/activity.ts';
import { grblAlarm, grblErrorSentence } from '../protocol/codes.ts';
import {
  createGrblLineSplitter,
  parseGrblLine,
  type GrblAxes,
  type GrblLine,
  type GrblOverrides,
  type GrblReply,
  type GrblStatus,
} from '../protocol/lines.ts';
import { grblRealtime } from '../protocol/realtime.ts';
import type { GrblRun } from '../run/run.ts';
import { LineQueue, type SentLine } from './line-queue.ts';
import { grblTravel, isHomingOn, reportScale } from './settings.ts';

export interface GrblControllerOptions {
  readonly stream: ByteStream;
  readonly runtime: Pick<MachineConnectionServices, 'log' | 'readArtifact' | 'clock'>;
  readonly manifest: MachineManifest;
  readonly id: string;
  readonly name: string;
  readonly signal: AbortSignal;
  /** Milliseconds to wait for the first report. */
  readonly bootTimeout?: number;
}

export type Trust = 'homed' | 'kept' | 'lost' | 'unknown';

export const pollInterval = 200; // five reports a second, as often as the protocol's documentation advises
const BOOT_MILLISECONDS = 3000;
const LOOKS_UNTIL_STILL = 50;
const REPORTS_UNTIL_LOST = 10; // two seconds, in which an idle controller answers any line
const SAME_PLACE = 0.000_001; // millimetres

/** Puts the parser's modes where every program expects them. */
export const knownModes = 'G0G17G21G90G94';

/** The live connection to one controller: what it said last, and the ways to tell it something. */
export class GrblController {
  readonly options: GrblControllerOptions;
  readonly receipts = new OperationReceipts();
  readonly changes = new Topic<void>({ name: 'GrblController' });
  readonly settings = new Map<number, number>();
  readonly offsets = new Map<string, GrblAxes>();

  isConnected = true;
  status: GrblStatus | undefined;
  reportSequence = 0;
  reportedAt: string | undefined;
  firmware = 'Grbl';
  alarm: number | undefined;
  isHomingRequired = false;
  trust: Trust = 'unknown';
  machine: Position | undefined;
  workOrigin: Position = origin;
  workOffset: WorkOffset = 'G54';
  /** Grows whenever the work offsets may have changed, so that a prepared job notices. */
  offsetRevision = 0;
  overrides: GrblOverrides = { feed: 100, rapid: 100, spindle: 100 };
  accessories = '';
  tool: number | undefined;
  lastProbe: { readonly position: Position; readonly isSuccess: boolean } | undefined;
  /** The words of the parser's last answer to "$G". */
  parserWords: readonly string[] = [];
  run: GrblRun | undefined;
  activity: GrblActivity | undefined;
  /** The router was switched on by hand, and the controller switches it off after a time. */
  isRouterTimed = false;
  /** A procedure couldn't restore the parser's modes; it is done as soon as the controller is unlocked. */
  owesModes = false;

  readonly #queue: LineQueue;
  readonly #waits = new Set<() => void>();
  #activityCount = 0;
  #stopPolling: (() => void) | undefined;
  /** After a critical alarm, the controller hears nothing but a reset. */
  #isDeaf = false;
  /** The reset that is coming was asked for here. */
  #isResetting = false;
  #halting: Promise<boolean> | undefined;
  #closing: Promise<void> | undefined;
  #reportsWithoutAnswer = 0;
  #homePosition: Position | undefined;

  constructor(options: GrblControllerOptions) {
    this.options = options;
    this.#queue = new LineQueue((text) => void this.#write(new TextEncoder().encode(text)));
  }

  get isHomingEnabled(): boolean {
    return isHomingOn(this.settings);
  }

  /** The machine knows where it is. */
  get isTrusted(): boolean {
    return this.trust === 'homed' || this.trust === 'kept';
  }

  get travel(): Travel | undefined {
    return grblTravel(this.settings, this.#homePosition);
  }

  now(): string {
    return this.options.runtime.clock.now();
  }

  async open(): Promise<void> {
    onAbort(this.options.signal, () => void this.close());
    void this.#read();
    this.#stopPolling = every(pollInterval, () => this.realtime('status'));
    const { bootTimeout = BOOT_MILLISECONDS } = this.options;
    if (!(await this.waitFor(() => this.reportSequence > 0, bootTimeout))) {
      await this.close();
      throw new CodedError('MACHINE_UNAVAILABLE', 'No Grbl controller answered on this port.');
    }
    // A controller on hold answers no line before somebody presses Play: it is shown all the same.
    const refreshed = this.refresh();
    const late = Promise.withResolvers<void>();
    const callOff = after(bootTimeout, late.resolve);
    await Promise.race([refreshed, late.promise]);
    callOff();
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    // No more lines will come. Left alone, the router would go on turning in the stock.
    if (this.isConnected && this.run?.isLive) await this.halt();
    this.#stopPolling?.();
    await this.options.stream.close();
  }

  /** Asks for settings, offsets and modes, which are read like everything that the controller says. */
  async refresh(): Promise<void> {
    await Promise.all(['$$', '$#', '$G'].map((line) => this.send(line)));
  }

  transmit(line: string): SentLine {
    if (this.isConnected) return this.#queue.transmit(line);
    return { sent: Promise.resolve(), reply: Promise.resolve({ type: 'closed' }) };
  }

  send(line: string): Promise<GrblReply> {
    return this.transmit(line).reply;
  }

  /** Acts at once, whatever lines wait. */
  realtime(command: keyof typeof grblRealtime): void {
    this.realtimeBytes([grblRealtime[command]]);
  }

  realtimeBytes(bytes: readonly number[]): void {
    if (this.isConnected) void this.#write(Uint8Array.from(bytes));
  }

  discardInFlight(): void {
    this.#queue.discardInFlight('reset');
  }

  /** True once the condition holds; false when the time is over or the connection lost. */
  async waitFor(condition: () => boolean, waitLimit: number): Promise<boolean> {
    if (condition()) return true;
    if (!this.isConnected) return false;
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const check = () => {
      if (condition()) resolve(true);
      else if (!this.isConnected) resolve(false);
    };
    this.#waits.add(check);
    const callOff = after(waitLimit, () => resolve(false));
    try {
      return await promise;
    } finally {
      callOff();
      this.#waits.delete(check);
    }
  }

  readonly notify = (): void => {
    for (const check of this.#waits) check();
    this.changes.emit();
  };

  beginActivity(facts: Omit<ActivityFacts, 'activityId'>): GrblActivity {
    this.#activityCount += 1;
    const activityId = `${facts.kind}-${this.#activityCount}`;
    this.activity = new GrblActivity({ ...facts, activityId }, this.notify);
    this.notify();
    return this.activity;
  }

  /** Waits until two reports show the machine at rest in the same place. */
  async settle(): Promise<boolean> {
    let last: Position | undefined;
    for (let look = 0; look < LOOKS_UNTIL_STILL; look += 1) {
      if (!(await this.#nextReports(1, 4 * pollInterval))) return false;
      const { machine, status } = this;
      const isStill =
        machine !== undefined &&
        last !== undefined &&
        linearAxes.every((axis) => machine[axis] === last![axis]);
      if (isStill && ['Hold:0', 'Idle', 'Alarm'].includes(status?.native ?? '')) return true;
      last = machine;
    }
    return false;
  }

  /** Stops everything. True when the machine was seen to come to rest, and then the controller to begin anew. */
  halt(): Promise<boolean> {
    this.#halting ??= this.#halt().finally(() => {
      this.#halting = undefined;
    });
    return this.#halting;
  }

  async #halt(): Promise<boolean> {
    this.run?.stopFeeding();
    // While it homes, the controller hears nothing but a reset.
    const hearsHold = !this.#isDeaf && !this.#isHoming();
    if (hearsHold) this.realtime('feedHold');
    // Noise may swallow the hold. Then the reset must not wait until the machine rests by itself.
    const isHeard =
      hearsHold && (await this.waitFor(() => this.status?.state !== 'Run', 4 * pollInterval));
    const hasSettled = isHeard && (await this.settle());
    if (hasSettled && this.isTrusted) this.trust = 'kept';
    const hasRestarted = await this.reset();
    this.run?.end('cancelled');
    this.activity?.finish('failed', 'Stopped.');
    this.notify();
    return hasSettled && hasRestarted;
  }

  /** Tells whether the controller began anew: only then is the router off, and its buffer empty. */
  async reset(): Promise<boolean> {
    this.#isResetting = true;
    let isReporting = true;
    // Noise may swallow the command, so one that shows no effect is repeated.
    for (let attempt = 0; attempt < 2 && this.#isResetting && isReporting; attempt += 1) {
      const reported = this.#nextReports(2, 10 * pollInterval);
      this.realtime('reset');
      isReporting = await reported;
    }
    const hasRestarted = !this.#isResetting;
    this.#isResetting = false;
    return hasRestarted;
  }

  /** Lets a controller hear again that a critical alarm has closed to everything but a reset. */
  async wake(): Promise<void> {
    if (this.#isDeaf) await this.reset();
  }

  async homeCycle(): Promise<GrblReply> {
    const { activity } = this;
    const reply = await this.send('$H');
    if (reply.type === 'ok') {
      this.trust = 'homed';
      this.#homePosition = undefined;
      this.#clearAlarm();
      this.offsetRevision += 1;
      activity?.finish('succeeded');
    } else {
      this.trust = 'lost';
      const why = reply.type === 'error' ? grblErrorSentence(reply.code) : 'Homing did not finish.';
      activity?.finish('failed', why);
    }
    this.notify();
    return reply;
  }

  accepted(facts: { readonly activityId?: string; readonly runId?: string } = {}): MachineReceipt {
    return { status: 'accepted', observedAt: this.now(), ...facts };
  }

  rejected(code: string, message: string): MachineReceipt {
    return { status: 'rejected', code, message, observedAt: this.now() };
  }

  unknown(reason: string): MachineReceipt {
    return { status: 'unknown', reason, observedAt: this.now() };
  }

  replied(reply: GrblReply): MachineReceipt {
    switch (reply.type) {
      case 'ok':
        return this.accepted();
      case 'error':
        return this.rejected('MACHINE_ACTION_PROVIDER_REJECTED', grblErrorSentence(reply.code));
      case 'reset':
        return this.unknown('The controller reset before it answered.');
      case 'closed':
        return this.unknown('The connection closed before the controller answered.');
    }
  }

  /** Confirms an effect by a report that is newer than now. */
  after(condition: () => boolean, refuted?: () => string | undefined): () => ActionConfirmation {
    const noted = this.reportSequence;
    return () => {
      const message = refuted?.();
      if (message !== undefined) {
        return { status: 'refuted', code: 'MACHINE_ACTION_PROVIDER_REJECTED', message };
      }
      const isShown = this.reportSequence > noted && condition();
      return { status: isShown ? 'confirmed' : 'pending' };
    };
  }

  toPosition(values: GrblAxes): Position {
    const scale = reportScale(this.settings);
    const [x = 0, y = 0, z = 0] = values;
    return { x: x * scale, y: y * scale, z: z * scale };
  }

  async #read(): Promise<void> {
    const split = createGrblLineSplitter();
    try {
      for await (const chunk of this.options.stream.readable) {
        for (const line of split(chunk)) this.handle(parseGrblLine(line));
      }
    } catch (error) {
      const message = `Grbl serial read ended: ${messageOf(error)}`;
      await this.options.runtime.log({ level: 'warning', message }).catch(() => undefined);
    } finally {
      this.lost();
    }
  }

  handle(line: GrblLine): void {
    switch (line.kind) {
      case 'ok':
        this.#queue.answer({ type: 'ok' });
        return;
      case 'error':
        this.#queue.answer({ type: 'error', code: line.code });
        return;
      case 'status':
        this.report(line.status);
        break;
      case 'alarm':
        this.#takeAlarm(line.code);
        break;
      case 'welcome':
        this.firmware = `${line.firmware} ${line.version}`;
        this.#takeRestart();
        break;
      case 'message':
        if (line.text.includes('Unlocked')) this.#clearAlarm();
        if (line.text.includes('to unlock')) this.isHomingRequired = true;
        break;
      case 'parser':
        this.#takeModes(line.words);
        break;
      case 'probe':
        this.lastProbe = { position: this.toPosition(line.position), isSuccess: line.isSuccess };
        break;
      case 'offset':
        this.offsets.set(line.name, this.#inMillimetres(line.values));
        break;
      case 'setting':
        this.settings.set(line.id, line.value);
        break;
      case 'feedback':
      case 'other':
        break;
    }
    this.notify();
  }

  report(status: GrblStatus): void {
    const before = this.status?.state;
    if (status.workOffset) {
      const moved = this.toPosition(status.workOffset);
      const isMoved = linearAxes.some(
        (axis) => Math.abs(moved[axis] - this.workOrigin[axis]) > SAME_PLACE,
      );
      if (isMoved) this.offsetRevision += 1;
      this.workOrigin = moved;
    }
    if (status.machine) {
      this.machine = this.toPosition(status.machine);
    } else if (status.work) {
      const work = this.toPosition(status.work);
      this.machine = positionOf((axis) => work[axis] + this.workOrigin[axis]);
    }
    if (status.overrides) {
      this.overrides = status.overrides;
      this.accessories = status.accessories ?? '';
    }
    this.#queue.counter.learn(status);
    this.status = status;
    this.reportSequence += 1;
    this.reportedAt = this.now();
    if (this.trust === 'homed') this.#homePosition ??= this.machine;
    if (status.state !== 'Alarm') this.#clearAlarm();
    this.run?.follow(status.state, before);
    this.#noticeLostAnswer(status);
  }

  /** Noise can swallow an answer. The controller is idle then, with an empty buffer, and a line still waits. */
  #noticeLostAnswer({ state, buffer }: GrblStatus): void {
    const queue = this.#queue;
    const isDone = state === 'Idle' && buffer?.bytes === queue.counter.capacity;
    this.#reportsWithoutAnswer =
      isDone && queue.awaitsQuickAnswer ? this.#reportsWithoutAnswer + 1 : 0;
    if (this.#reportsWithoutAnswer < REPORTS_UNTIL_LOST) return;
    this.#reportsWithoutAnswer = 0;
    queue.giveUpAnswers();
  }

  lost(): void {
    if (!this.isConnected) return;
    this.isConnected = false;
    this.#stopPolling?.();
    this.#queue.discard('closed');
    this.run?.end('unknown', 'The connection was lost while the job was being fed.');
    this.activity?.finish('failed', 'The connection was lost.');
    this.notify();
  }

  #takeAlarm(code: number): void {
    const { sentence, losesPosition, isCritical } = grblAlarm(code);
    this.alarm = code;
    if (losesPosition) this.trust = 'lost';
    if (isCritical) this.#isDeaf = true;
    // Stopping a machine that doesn't come to rest raises an alarm as well.
    this.run?.end(this.#halting ? 'cancelled' : 'failed', sentence);
    this.activity?.finish('failed', sentence);
  }

  #takeRestart(): void {
    const reason = this.#halting ? 'Stopped.' : 'The controller was reset.';
    // A controller that restarts by itself, as after a power cut, counts from another place than before.
    if (!this.#isResetting && this.isTrusted) this.trust = 'lost';
    this.#isResetting = false;
    this.#isDeaf = false;
    for (const forgotten of ['G92', 'TLO']) this.offsets.delete(forgotten);
    this.owesModes = false; // it begins with those that programs expect
    this.#queue.discard('reset');
    this.run?.end('cancelled', this.#halting ? undefined : reason);
    this.activity?.finish('failed', reason);
    this.workOffset = 'G54';
  }

  #takeModes(words: readonly string[]): void {
    this.parserWords = words;
    this.workOffset = words.find(isWorkOffset) ?? this.workOffset;
    const tool = words.map((word) => /^T(\d+)$/.exec(word)?.[1]).find(Boolean);
    if (Number(tool) > 0) this.tool ??= Number(tool);
  }

  #clearAlarm(): void {
    this.alarm = undefined;
    this.isHomingRequired = false;
    if (!this.owesModes) return;
    this.owesModes = false;
    void this.send(knownModes);
  }

  #inMillimetres(values: GrblAxes): GrblAxes {
    const scale = reportScale(this.settings);
    return values.map((value) => value * scale);
  }

  #isHoming(): boolean {
    return this.activity?.view.kind === 'homing' && this.activity.isBusy;
  }

  #nextReports(count: number, waitLimit: number): Promise<boolean> {
    const noted = this.reportSequence;
    return this.waitFor(() => this.reportSequence >= noted + count, waitLimit);
  }

  async #write(bytes: Uint8Array): Promise<void> {
    const { stream } = this.options;
    try {
      await stream.write(bytes);
    } catch {
      await stream.close().catch(() => undefined); // its reader then notices that the connection is lost
    }
  }
}
