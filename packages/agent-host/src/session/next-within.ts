import { CodedError } from '@zorlen/core';

/** Hands in the time, so that tests need not wait for it. */
export interface SessionClock {
  /** The time in milliseconds. The current time when absent. */
  now?(): number;
  setTimeout(task: () => void, milliseconds: number): unknown;
  clearTimeout(timer: unknown): void;
}

export const systemClock: SessionClock = {
  setTimeout: (task, milliseconds) => setTimeout(task, milliseconds),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
};

export interface StallBound {
  readonly clock: SessionClock;
  readonly milliseconds: number;
  /** The milliseconds until an answer has begun, where they are others. */
  readonly firstWord?: number;
}

/**
 * The next event of a stream, unless it takes longer than the bound. A timer that fires a whole bound late tells
 * that the computer slept, for which the stream gets one more chance.
 */
export async function nextWithin<Event>({
  iterator,
  bound: { clock, milliseconds },
  onStall,
  rearm,
}: {
  readonly iterator: AsyncIterator<Event>;
  readonly bound: StallBound;
  readonly onStall: () => void;
  /** Whether the stream has had its further chance. It gets one at most. */
  readonly rearm: { used: boolean };
}): Promise<IteratorResult<Event>> {
  const now = (): number => clock.now?.() ?? Date.now();
  const next = iterator.next();
  next.catch(() => undefined); // also when nobody waits for it any more
  const stalled = Promise.withResolvers<never>();
  let timer: unknown;
  const arm = (): void => {
    const due = now() + milliseconds;
    timer = clock.setTimeout(() => {
      if (!rearm.used && now() >= due + milliseconds) {
        rearm.used = true;
        return arm();
      }
      onStall();
      void iterator.return?.().catch(() => undefined);
      const message = `The model sent nothing for ${milliseconds / 1000} s; resume the turn.`;
      stalled.reject(new CodedError('MODEL_STREAM_STALLED', message));
    }, milliseconds);
  };
  arm();
  try {
    return await Promise.race([next, stalled.promise]);
  } finally {
    clock.clearTimeout(timer);
  }
}
