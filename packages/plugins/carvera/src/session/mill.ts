import { after, CodedError, every, messageOf, onAbort, Topic } from '@zorlen/core';
import type {
  ByteStream,
  MachineConnectionServices,
  MachineLogEntry,
  MachineManifest,
  MachineReceipt,
} from '@zorlen/runtime/machines';
import { carveraCommands, carveraFrameType, realtime } from '../device-values.ts';
import {
  carveraCommand,
  carveraRealtime,
  carveraText,
  createCarveraFrameDecoder,
  type CarveraFrame,
} from '../link/frames.ts';
import { parseCarveraDiagnose, parseCarveraStatus, type CarveraStatus } from '../link/lines.ts';
import type { MillFacts } from './facts.ts';
import { CarveraUpload } from './upload.ts';

export interface CarveraMillOptions {
  readonly id: string;
  readonly name: string;
  /** Opens a new link, each time that it is called. */
  readonly open: (signal: AbortSignal) => Promise<ByteStream>;
  readonly runtime: Pick<MachineConnectionServices, 'log' | 'readArtifact' | 'clock'>;
  readonly manifest: MachineManifest;
  readonly facts: MillFacts;
  /** Milliseconds between two questions for the status. */
  readonly askEvery?: number;
  readonly signal: AbortSignal;
}

type Accepted = Extract<MachineReceipt, { status: 'accepted' }>;
type Connection = 'connected' | 'disconnected' | 'unreachable' | 'occupied';

const firstStatusWait = 3000; // milliseconds, as all times here; a free mill answers at once
const RETRY = 2000;
const RETRY_OCCUPIED = 5000;
export const defaultAskEvery = 200;
const MORE_EVERY = 5; // times that it is asked for its status
/** A mill that says nothing for so long is gone, whatever the network believes. */
export const carveraIdleDrop = 15_000;

/** The link to one mill: kept open, opened again, and told and heard by everybody else here. */
export class CarveraMill {
  readonly options: CarveraMillOptions;
  readonly facts: MillFacts;
  readonly changes = new Topic<void>({ name: 'CarveraMill' });
  readonly texts = new Topic<string>({ name: 'CarveraMill texts' });
  connection: Connection = 'disconnected';

  readonly #lifetime = new AbortController();
  readonly #statuses = new Topic<void>({ name: 'CarveraMill statuses' });
  readonly #stopAsking: () => void;
  #upload: CarveraUpload | undefined;
  #isHolding = false;
  #stops = 0;
  #confirmedStops = 0;
  #stream: ByteStream | undefined;
  #isOpening = false;
  #isRetrying = false;
  #isAsking = false;
  #asked = 0;
  #heardAt = 0;

  constructor(options: CarveraMillOptions) {
    this.options = options;
    this.facts = options.facts;
    this.#stopAsking = every(options.askEvery ?? defaultAskEvery, () => void this.#ask());
    onAbort(options.signal, () => void this.close());
  }

  get signal(): AbortSignal {
    return this.#lifetime.signal;
  }

  get isOpen(): boolean {
    return this.#stream !== undefined;
  }

  /** The status, while it is current. */
  get status(): CarveraStatus | undefined {
    return this.connection === 'connected' ? this.facts.status : undefined;
  }

  /** The program that is being sent. */
  get upload(): CarveraUpload | undefined {
    return this.#upload;
  }

  beginUpload(bytes: Uint8Array): CarveraUpload {
    const upload = new CarveraUpload(bytes, (frame) => this.write(frame));
    this.#upload = upload;
    this.changes.emit();
    return upload;
  }

  endUpload(upload: CarveraUpload): void {
    upload.fail(undefined); // whatever ended it, nothing of it waits any more
    if (this.#upload === upload) this.#upload = undefined;
    this.changes.emit();
  }

  /** Whether somebody holds a control that moves an axis. */
  get isHolding(): boolean {
    return this.#isHolding;
  }

  /** Gives what ends the hold. */
  beginHold(): () => void {
    this.#isHolding = true;
    return () => {
      this.#isHolding = false;
    };
  }

  /** Grows with every stop, so that nothing that was on its way is sent after it. */
  get stops(): number {
    return this.#stops;
  }

  /** How many of them the mill has shown. */
  get confirmedStops(): number {
    return this.#confirmedStops;
  }

  noteStop(): void {
    this.#stops += 1;
    this.#upload?.fail(new CodedError('CARVERA_STOPPED', 'The mill was stopped.'));
  }

  confirmStop(): void {
    this.#confirmedStops += 1;
  }

  /** Tries once, and goes on trying by itself. */
  async start(): Promise<void> {
    await this.#open();
    this.#retryLater();
  }

  async close(): Promise<void> {
    if (this.signal.aborted) return;
    this.#lifetime.abort(new Error('The session has ended.'));
    this.#stopAsking();
    this.#upload?.fail(linkLost());
    const stream = this.#stream;
    this.#stream = undefined;
    this.connection = 'disconnected';
    this.changes.emit();
    await stream?.close().catch(() => undefined);
  }

  async write(frame: Uint8Array): Promise<void> {
    if (!this.#stream) throw linkLost();
    await this.#stream.write(frame);
  }

  /** Sends all lines in one frame, so that nothing comes in between. */
  send(lines: readonly string[]): Promise<void> {
    return this.write(carveraCommand(lines));
  }

  /** The next line that matches; nothing when none comes in time. */
  async waitForText(
    pattern: RegExp,
    { signal, timeout }: { readonly signal: AbortSignal; readonly timeout: number },
  ): Promise<string | undefined> {
    return this.texts.first((line) => (pattern.test(line) ? line : undefined), {
      signal: AbortSignal.any([signal, this.signal]),
      within: timeout,
    });
  }

  /** Whether the condition came true within the time. Ends at once with the link. */
  async waitFor(condition: () => boolean, timeout: number): Promise<boolean> {
    const isOver = () => condition() || !this.isOpen;
    if (!isOver()) await this.changes.first(() => isOver() || undefined, { within: timeout });
    return condition();
  }

  log(level: MachineLogEntry['level'], message: string): void {
    void this.options.runtime.log({ level, message }).catch(() => undefined);
  }

  now(): string {
    return this.options.runtime.clock.now();
  }

  get time(): number {
    return Date.parse(this.now());
  }

  accepted(more: Pick<Accepted, 'activityId' | 'runId' | 'transferId'> = {}): MachineReceipt {
    return { status: 'accepted', observedAt: this.now(), ...more };
  }

  rejected(code: string, message: string): MachineReceipt {
    return { status: 'rejected', code, message, observedAt: this.now() };
  }

  unknown(reason: string): MachineReceipt {
    return { status: 'unknown', reason, observedAt: this.now() };
  }

  async #open(): Promise<void> {
    this.#isOpening = true;
    try {
      await this.#openOnce();
    } finally {
      this.#isOpening = false;
      // Nobody else follows up a link that drops during an opening.
      if (this.connection === 'connected' && !this.isOpen) this.connection = 'disconnected';
      this.changes.emit();
    }
  }

  async #openOnce(): Promise<void> {
    const { facts } = this;
    let stream: ByteStream;
    try {
      stream = await this.options.open(this.signal);
    } catch (error) {
      this.connection = facts.status ? 'disconnected' : 'unreachable';
      if (!this.signal.aborted) {
        this.log('warning', `The Carvera did not accept the link: ${messageOf(error)}`);
      }
      return;
    }
    if (this.signal.aborted) {
      await stream.close().catch(() => undefined);
      return;
    }
    this.#stream = stream;
    facts.onOpened();
    const first = this.#firstStatus(stream);
    void this.#read(stream);
    await this.write(carveraRealtime(realtime.ask)).catch(() => undefined);
    await first;
    if (this.signal.aborted) return;
    if (facts.status) {
      this.connection = 'connected';
      const { version, modes, offsets, diagnose } = carveraCommands;
      await this.send([version, modes, offsets, diagnose]).catch(() => undefined);
      return;
    }
    // The mill took the link and says nothing: it serves one application at a time, and that is another one.
    this.connection = 'occupied';
    if (this.#stream === stream) this.#stream = undefined;
    await stream.close().catch(() => undefined);
  }

  /** Settles with the first status, or when none will come. */
  async #firstStatus(stream: ByteStream): Promise<void> {
    const wait = { signal: this.signal, within: firstStatusWait };
    await Promise.race([
      this.#statuses.first(() => true, wait),
      this.changes.first(() => this.#stream !== stream || undefined, wait),
    ]);
  }

  async #read(stream: ByteStream): Promise<void> {
    const decoder = createCarveraFrameDecoder();
    this.#heardAt = performance.now();
    try {
      for await (const chunk of stream.readable) {
        if (this.#stream !== stream) return;
        this.#heardAt = performance.now();
        for (const frame of decoder.push(chunk)) this.#onFrame(frame);
      }
    } catch {
      // However it ended, the link is gone.
    }
    this.#drop(stream);
  }

  #drop(stream: ByteStream): void {
    if (this.#stream !== stream) return;
    this.#stream = undefined;
    void stream.close().catch(() => undefined);
    this.#upload?.fail(linkLost());
    this.facts.onDropped(this.time);
    if (!this.signal.aborted && !this.#isOpening) {
      if (this.connection !== 'occupied') this.connection = 'disconnected';
      this.log('warning', 'The Carvera link dropped; reconnecting.');
      this.#retryLater();
    }
    this.changes.emit();
  }

  #retryLater(): void {
    if (this.signal.aborted || this.#isRetrying || this.connection === 'connected') return;
    this.#isRetrying = true;
    after(this.connection === 'occupied' ? RETRY_OCCUPIED : RETRY, async () => {
      if (!this.signal.aborted) await this.#open();
      this.#isRetrying = false;
      this.#retryLater();
    });
  }

  #onFrame(frame: CarveraFrame): void {
    const { type, payload } = frame;
    const now = this.time;
    if (type === carveraFrameType.status) {
      const status = parseCarveraStatus(carveraText(payload));
      if (status) this.#onStatus(status, now);
    } else if (type === carveraFrameType.diagnose) {
      const diagnose = parseCarveraDiagnose(carveraText(payload));
      if (!diagnose) return;
      this.facts.onDiagnose(diagnose, now);
      this.changes.emit();
    } else if (type === carveraFrameType.text) {
      for (const line of carveraText(payload).split(/\r?\n/)) {
        if (line.trim() !== '') this.#onText(line.trim());
      }
    } else {
      void this.#upload?.onFrame(frame);
    }
  }

  #onStatus(status: CarveraStatus, now: number): void {
    const { facts } = this;
    const before = facts.status;
    facts.onStatus(status, now);
    const hasEnded = before?.playing && !status.playing;
    const hasOtherUnits = before && before.model.inches !== status.model.inches;
    // A program may have moved the work zeros, and they are told in the units of the reports.
    if (hasEnded || hasOtherUnits) void this.askForOffsets().catch(() => undefined);
    this.#statuses.emit();
    this.changes.emit();
  }

  #onText(line: string): void {
    this.facts.onText(line);
    this.texts.emit(line);
    this.changes.emit();
  }

  askForOffsets(): Promise<void> {
    return this.send([carveraCommands.modes, carveraCommands.offsets]);
  }

  async #ask(): Promise<void> {
    const stream = this.#stream;
    // Whether the mill listens to anything else while it takes a program isn't known.
    if (!stream || this.connection !== 'connected' || this.#upload) return;
    if (performance.now() - this.#heardAt > carveraIdleDrop) {
      this.#drop(stream);
      return;
    }
    if (this.#isAsking) return;
    this.#isAsking = true;
    this.#asked += 1;
    try {
      await this.write(carveraRealtime(realtime.ask));
      if (this.#asked % MORE_EVERY > 0) return;
      // A start or a program may have chosen another work zero, from which the mill then tells its place.
      await this.send([carveraCommands.diagnose, carveraCommands.modes]);
    } catch {
      // The reader hears that the link is gone.
    } finally {
      this.#isAsking = false;
    }
  }
}

const linkLost = () => new CodedError('CARVERA_LINK_LOST', 'The link to the mill was lost.');
