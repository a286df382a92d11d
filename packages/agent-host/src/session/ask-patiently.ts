import { failureAmong, type RunFailure } from '../contract/failure-diagnostic.ts';
import type { ModelWait } from '../contract/live-events.ts';
import { wordsOfOverflow } from '../gateway/errors.ts';
import type { ModelStream } from './model-call-middleware.ts';
import type { SessionClock } from './next-within.ts';
import { waitOn } from './paid-calls.ts';

type ModelAnswer = Awaited<ReturnType<ModelStream['result']>>;

/** Too many requests, a server that is starting, and one that is overloaded. */
const busyStatuses: ReadonlySet<number | undefined> = new Set([429, 503, 529]);

// In milliseconds.
const FIRST_WAIT = 2000;
const LONGEST_WAIT = 60_000; // most limits hold for a minute

/** For how many milliseconds the agent waits altogether until a server answers again. */
const patience: Readonly<Record<ModelWait['cause'], number>> = {
  busy: 600_000, // whoever is turned away for longer has used up more than a limit
  unreachable: 300_000,
  'broken-off': 300_000,
  faulty: 60_000, // servers that people run themselves also say so of requests that will never do
};

export interface WaitOptions {
  readonly clock: SessionClock;
  readonly signal: AbortSignal;
  /** Hears until when the model isn't asked, and with nothing that it is asked again. */
  readonly tellWait: (wait?: ModelWait) => void;
}

/** The waits for one whole answer. Each is longer than the one before. */
export class Waits {
  /** By causes: a fault may well follow on minutes without a connection. */
  readonly #waited = new Map<ModelWait['cause'], { readonly next: number; readonly all: number }>();
  /** Why the server didn't answer last. */
  #cause: ModelWait['cause'] | undefined;

  /** `before` are waits that have just passed. */
  constructor(before?: Waits) {
    if (before) this.#cause = before.#cause;
  }

  /** Waits until the model can be asked again after this answer. False when that would not help, or no longer. */
  async pass(answer: ModelAnswer, { clock, signal, tellWait }: WaitOptions): Promise<boolean> {
    const failure = answer.stopReason === 'error' ? failureAmong(answer.diagnostics) : undefined;
    // Who is offline can't settle the paid call that was lost either.
    const isUnsettled = failure?.code === 'MODEL_ATTEMPT_PENDING';
    const cause = isUnsettled
      ? this.#cause
      : failure && causeOf(failure, answer.content.length > 0);
    this.#cause = cause;
    // What doesn't fit the model won't do so later either.
    if (!failure || !cause || wordsOfOverflow(answer) !== undefined) return false;
    const told = failure.details?.['retryAfterSeconds'];
    const { next, all } = this.#waited.get(cause) ?? { next: FIRST_WAIT, all: 0 };
    const wait = typeof told === 'number' && told > 0 ? told * 1000 : next;
    if (all + wait > patience[cause]) return false;
    this.#waited.set(cause, { next: Math.min(next * 2, LONGEST_WAIT), all: all + wait });
    tellWait({ until: (clock.now?.() ?? Date.now()) + wait, cause, reason: failure.message });
    try {
      await waitOn(clock, wait, signal);
    } finally {
      tellWait();
    }
    return true;
  }
}

/** Asks the model until its server answers, or has failed to for some minutes. */
export async function askPatiently(
  ask: () => Promise<ModelStream> | ModelStream,
  {
    keepsBeginning,
    before,
    ...options
  }: WaitOptions & {
    readonly before?: Waits;
    /** Whether the beginning of an answer that broke off is of use. */
    readonly keepsBeginning: boolean;
  },
): Promise<ModelStream> {
  const waits = new Waits(before);
  while (true) {
    const stream = await ask();
    const answer = await stream.result();
    const isKept = keepsBeginning && answer.content.length > 0;
    if (isKept || !(await waits.pass(answer, options))) return stream;
  }
}

/** Why the server doesn't answer for now. Nothing when it would say the same again. */
function causeOf(
  { status, code, details }: RunFailure,
  hasBegun: boolean,
): ModelWait['cause'] | undefined {
  // An account without credit is refused with the same status, and would wait in vain.
  if (code === 'INSUFFICIENT_CREDIT') return undefined;
  if (details?.['isForCall'] === true) return 'faulty';
  if (busyStatuses.has(status)) return 'busy';
  if (status !== undefined) {
    return status >= 500 && details?.['isWithinStream'] !== true ? 'faulty' : undefined;
  }
  if (code === 'MALFORMED_RESPONSE') return 'broken-off';
  if (code !== 'PROVIDER_UNAVAILABLE') return undefined; // Qiv itself has ended the answer
  return hasBegun ? 'broken-off' : 'unreachable';
}
