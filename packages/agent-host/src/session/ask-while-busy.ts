import { failureAmong, type RunFailure } from '../contract/failure-diagnostic.ts';
import type { ModelWait } from '../contract/live-events.ts';
import type { ModelStream } from './model-call-middleware.ts';
import type { SessionClock } from './next-within.ts';
import { waitOn } from './paid-calls.ts';

/** Too many requests, a server that is starting, and one that is overloaded. */
const busyStatuses: ReadonlySet<number | undefined> = new Set([429, 503, 529]);

// In milliseconds.
const FIRST_WAIT = 2000;
const LONGEST_WAIT = 60_000; // most limits hold for a minute
const PATIENCE = 600_000; // whoever is turned away for longer has used up more than a limit

/** Asks the model until its server isn't too busy to answer, or has been for some minutes. */
export async function askWhileBusy(
  ask: () => Promise<ModelStream> | ModelStream,
  {
    clock,
    signal,
    tellWait,
  }: {
    readonly clock: SessionClock;
    readonly signal: AbortSignal;
    /** Hears until when the model isn't asked, and with nothing that it is asked again. */
    readonly tellWait: (wait?: ModelWait) => void;
  },
): Promise<ModelStream> {
  let next = FIRST_WAIT;
  let waited = 0;
  while (true) {
    const stream = await ask();
    const { stopReason, content, diagnostics } = await stream.result();
    const failure =
      stopReason === 'error' && content.length === 0 ? failureAmong(diagnostics) : undefined;
    if (!failure || !isBusy(failure)) return stream;
    const told = failure?.details?.['retryAfterSeconds'];
    const wait = typeof told === 'number' && told > 0 ? told * 1000 : next;
    waited += wait;
    if (waited > PATIENCE) return stream;
    tellWait({ until: (clock.now?.() ?? Date.now()) + wait, reason: failure.message });
    try {
      await waitOn(clock, wait, signal);
    } finally {
      tellWait();
    }
    next = Math.min(next * 2, LONGEST_WAIT);
  }
}

/** An account without credit is refused with the same status, and would wait in vain. */
function isBusy({ status, code }: RunFailure): boolean {
  return busyStatuses.has(status) && code !== 'INSUFFICIENT_CREDIT';
}
