import { CodedError, every, messageOf, onAbort, runMachine, Topic, waitAtMost } from '@zorlen/core';
import {
  OperationReceipts,
  type ActionConfirmation,
  type ByteStream,
  type MachineConnectionServices,
  type MachineManifest,
  type MachineReceipt,
} from '@zorlen/runtime/machines';
import type { Position } from '@zorlen/runtime/machines/gcode';
import { GrblActivity, type ActivityFacts } from './activity.ts';
import { grblErrorSentence } from '../protocol/codes.ts';
import {
  createGrblLineSplitter,
  parseGrblLine,
  type GrblLine,
  type GrblReply,
} from '../protocol/lines.ts';
import { grblRealtime, pollInterval } from '../protocol/realtime.ts';
import type { GrblRun } from './run.ts';
import { decideGrbl } from '../state/decide.ts';
import { become, type GrblEffect, type GrblEvent, type GrblSteps } from '../state/decision.ts';
import { alarmOf, isStopping, openingState, type GrblState, type Trust } from '../state/state.ts';
import { LineQueue, type SentLine } from './line-queue.ts';
import { GrblReadings } from './readings.ts';

export { pollInterval };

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

const BOOT_MILLISECONDS = 3000;
const LONGEST_SILENCE = 50 * pollInterval;

/** The live connection to one controller: tells `decideGrbl` what happens, and does what it decides. */
export class GrblController extends GrblReadings {
  readonly options: GrblControllerOptions;
  readonly receipts = new OperationReceipts();
  readonly changes = new Topic<void>({ name: 'GrblController' });
  run: GrblRun | undefined;
  activity: GrblActivity | undefined;

  readonly #queue: LineQueue;
  #activityCount = 0;
  #stopPolling: (() => void) | undefined;
  #halting: PromiseWithResolvers<boolean> | undefined;
  #restarting: PromiseWithResolvers<boolean> | undefined;
  #closing: Promise<void> | undefined;

  readonly #machine = runMachine<GrblState, GrblEvent, GrblSteps, GrblEffect | Notify>({
    opening: become(openingState),
    decide: (state, event) => {
      const { state: next, effects } = decideGrbl(state, event);
      return { state: next, effects: [...effects, { type: 'notify' }] };
    },
    steps: { home: (line) => this.send(line) },
    perform: (effect) => this.#perform(effect),
  });

  constructor(options: GrblControllerOptions) {
    super();
    this.options = options;
    this.#queue = new LineQueue((text) => void this.#write(new TextEncoder().encode(text)));
  }

  get state(): GrblState {
    return this.#machine.state;
  }

  get trust(): Trust {
    return this.state.trust;
  }

  /** Tells what has happened. Nothing else changes the state. */
  tell(event: GrblEvent): void {
    this.#machine.send(event);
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
    await waitAtMost(bootTimeout, this.refresh());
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
    const sent = Promise.resolve();
    if (!this.isConnected) return { sent, reply: Promise.resolve({ type: 'closed' }) };
    // The controller hears lines before the stop has ended, and this one could switch on what the stop was for.
    if (isStopping(this.state.condition)) return { sent, reply: this.#refuseAfterStop() };
    return this.#queue.transmit(line);
  }

  /** The stop itself is told first, to the procedure that the line belongs to. */
  async #refuseAfterStop(): Promise<GrblReply> {
    await this.waitFor(() => !isStopping(this.state.condition), LONGEST_SILENCE);
    return { type: 'unsent' };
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

  /** Gives the position once all that was sent is done; nothing when the controller doesn't tell it. */
  async comeToRest(): Promise<Position | undefined> {
    const { type } = await this.send('G4P0'); // answered only after every move before it
    if (type !== 'ok') return undefined;
    const noted = this.reportSequence;
    const isTold = await this.waitFor(() => this.reportSequence > noted, LONGEST_SILENCE);
    return isTold ? this.machine : undefined;
  }

  discardInFlight(): void {
    this.#queue.discardInFlight('reset');
  }

  /** True once the condition holds; false when the time is over or the connection lost. */
  async waitFor(condition: () => boolean, waitLimit: number): Promise<boolean> {
    const look = () => condition() || (this.isConnected ? undefined : false);
    return look() ?? (await this.changes.first(look, { within: waitLimit })) ?? false;
  }

  readonly notify = (): void => {
    this.changes.emit();
  };

  beginActivity(facts: Omit<ActivityFacts, 'activityId'>): GrblActivity {
    this.#activityCount += 1;
    const activityId = `${facts.kind}-${this.#activityCount}`;
    this.activity = new GrblActivity({ ...facts, activityId }, this.notify);
    this.notify();
    return this.activity;
  }

  /** Stops everything. True when the machine was seen to come to rest, and then the controller to begin anew. */
  halt(): Promise<boolean> {
    this.#halting ??= Promise.withResolvers();
    const { promise } = this.#halting;
    this.tell({ type: 'halt' });
    return promise;
  }

  /** Tells whether the controller began anew: only then is the router off, and its buffer empty. */
  reset(): Promise<boolean> {
    this.#restarting ??= Promise.withResolvers();
    const { promise } = this.#restarting;
    this.tell({ type: 'reset' });
    return promise;
  }

  /** Lets a controller hear again that a critical alarm has closed to everything but a reset. */
  async wake(): Promise<void> {
    if (alarmOf(this.state.condition)?.asksFor === 'reset') await this.reset();
  }

  /** Has the machine find its switches. Its procedure tells how that went. */
  homeCycle(): void {
    this.tell({ type: 'home' });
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
      case 'unsent':
        return this.rejected('MACHINE_ACTION_BUSY', 'The machine was being stopped. Try again.');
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
        return this.#queue.answer({ type: 'ok' });
      case 'error':
        return this.#queue.answer({ type: 'error', code: line.code });
      case 'status':
        this.#queue.follow(line.status);
        break;
      default:
        break;
    }
    this.tell({ type: 'heard', line, at: this.now() });
  }

  lost(): void {
    this.#stopPolling?.();
    if (this.isConnected) this.tell({ type: 'disconnected' });
  }

  #perform(effect: Exclude<GrblEffect | Notify, { readonly type: 'run' | 'wait' }>): void {
    switch (effect.type) {
      case 'realtime':
        return this.realtime(effect.command);
      case 'send':
        return void this.send(effect.line);
      case 'discardLines':
        return this.#queue.discard(effect.as);
      case 'stopFeeding':
        return this.run?.stopFeeding();
      case 'endRun':
        if (this.run?.isLive) this.run.endedHeight = this.machine?.z;
        return this.run?.end(effect.as, effect.why);
      case 'endActivity':
        return this.activity?.finish(effect.as, effect.why);
      case 'followRun':
        return this.run?.follow(effect.state, effect.before);
      case 'stopped': {
        const [halting, restarting] = [this.#halting, this.#restarting];
        this.#halting = undefined;
        this.#restarting = undefined;
        halting?.resolve(effect.hasSettled && effect.hasRestarted);
        restarting?.resolve(effect.hasRestarted);
        return;
      }
      case 'notify':
        return this.notify();
    }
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

/** Tells those who wait for something, and the watchers. */
interface Notify {
  readonly type: 'notify';
}
