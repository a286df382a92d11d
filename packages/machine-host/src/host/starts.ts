import { CodedError, waitAtMost } from '@zorlen/core';

/** The longest time that quitting waits for a machine to start. */
export const machineStartWaitMilliseconds = 20_000;

/** Something is just being started on a machine, so the host can't go quietly. */
export class MachineHostStartInFlightError extends CodedError {
  /** Lets machines be started again. */
  readonly resume: () => void;

  constructor(resume: () => void) {
    super(
      'MACHINE_HOST_START_IN_FLIGHT',
      'A machine is just being started. Try again in a moment.',
    );
    this.resume = resume;
  }
}

/** What quitting has to wait for: a start that is half done leaves a machine that nobody watches. */
export class Starts {
  readonly #inFlight = new Set<Promise<unknown>>();
  #quiescers = 0;

  get isQuiescing(): boolean {
    return this.#quiescers > 0;
  }

  async while<Result>(start: () => Promise<Result>): Promise<Result> {
    const started = start();
    const settled = started.then(
      () => undefined,
      () => undefined,
    );
    this.#inFlight.add(settled);
    try {
      return await started;
    } finally {
      this.#inFlight.delete(settled);
    }
  }

  /** Settles once nothing is being started, and gives what lets it go on. */
  async quiesce(startTimeout = machineStartWaitMilliseconds): Promise<() => void> {
    this.#quiescers += 1;
    let isResumed = false;
    const resume = (): void => {
      if (isResumed) return;
      isResumed = true;
      this.#quiescers -= 1;
    };
    const deadline = performance.now() + startTimeout;
    while (this.#inFlight.size > 0) {
      const left = deadline - performance.now();
      if (left <= 0) throw new MachineHostStartInFlightError(resume);
      await waitAtMost(left, Promise.all(this.#inFlight));
    }
    return resume;
  }
}
