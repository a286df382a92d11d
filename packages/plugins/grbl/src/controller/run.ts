import type { MachineRun } from '@zorlen/runtime/machines';

type Pause = NonNullable<MachineRun['paused']>;
type EndState = 'completed' | 'cancelled' | 'failed' | 'unknown';

export interface GrblRunFacts {
  readonly runId: string;
  readonly name: string;
  /** How many lines there are to send. */
  readonly total: number;
  readonly now: () => string;
}

/** A program that is fed to the controller line by line. */
export class GrblRun {
  readonly runId: string;
  readonly name: string;
  readonly total: number;
  acknowledged = 0;
  state: MachineRun['state'] = 'starting';
  /** What it waits for, or why it ended. */
  stage: string | undefined = 'Waiting for Play on the controller';
  paused: Pause | undefined;
  /** What the program says at the M0 that the controller comes to next. */
  message: string | undefined;
  /** The refused line that paused it, until somebody lets it go on. */
  streamError: { readonly code: number; readonly line: number } | undefined;
  /** How high the machine stood when the run ended, in its own coordinates. */
  endedHeight: number | undefined;
  startedAt: string | undefined;
  endedAt: string | undefined;
  readonly #now: () => string;
  readonly #feeding = new AbortController();
  #gate: PromiseWithResolvers<void> | undefined;
  /** The controller was seen on hold since the run began or paused: only then does moving mean "go on". */
  #hasHeld = false;

  constructor({ runId, name, total, now }: GrblRunFacts) {
    this.runId = runId;
    this.name = name;
    this.total = total;
    this.#now = now;
  }

  get isLive(): boolean {
    return ['starting', 'running', 'paused', 'finishing'].includes(this.state);
  }

  /** Aborts when no more lines may be written. */
  get feeding(): AbortSignal {
    return this.#feeding.signal;
  }

  /** Keeps the next line back until somebody lets the run go on. */
  pause(paused: Pause): void {
    if (!this.isLive) return;
    this.state = 'paused';
    this.paused = paused;
    this.#hasHeld = false;
    this.#gate ??= Promise.withResolvers();
  }

  async throughGate(): Promise<void> {
    await this.#gate?.promise;
  }

  goOn(): void {
    if (!this.isLive) return;
    this.state = 'running';
    this.stage = undefined;
    this.paused = undefined;
    this.streamError = undefined;
    this.startedAt ??= this.#now();
    this.#openGate();
  }

  /** Somebody asked for it from here. The controller's next report shows whether it moves. */
  resume(): void {
    if (this.#gate) this.goOn();
    this.paused = undefined;
  }

  /** Follows what people do at the machine itself: its pause and its play button. */
  follow(state: string, before: string | undefined): void {
    if (state === 'Hold') {
      if (this.message !== undefined) this.#waitAtMessage(this.message);
      else if (this.state === 'running' && before !== 'Hold') {
        this.state = 'paused';
        this.paused ??= { by: 'person', reason: 'Feed hold' };
      }
      this.#hasHeld = true;
    } else if (this.#hasHeld && (state === 'Run' || state === 'Idle')) {
      const isForBit = this.#gate !== undefined && this.paused?.by === 'program';
      const waits = this.state === 'starting' || (this.state === 'paused' && !isForBit);
      if (waits) this.goOn();
    }
  }

  stopFeeding(): void {
    this.#feeding.abort(new Error('The run has ended.'));
    this.#openGate();
  }

  end(state: EndState, stage?: string): void {
    if (!this.isLive) return;
    this.state = state;
    this.stage = stage;
    this.paused = undefined;
    this.streamError = undefined;
    this.endedAt = this.#now();
    this.stopFeeding();
  }

  /** The controller answers no line on hold, so somebody has let it go on to here, however short the way was. */
  #waitAtMessage(reason: string): void {
    if (!this.isLive || this.#gate || (this.paused && this.paused.by !== 'program')) return;
    this.state = 'paused';
    this.stage = undefined;
    this.startedAt ??= this.#now();
    this.paused = { by: 'program', reason };
  }

  #openGate(): void {
    this.#gate?.resolve();
    this.#gate = undefined;
  }
}
