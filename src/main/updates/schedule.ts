import { after, every } from '@zorlen/core';

const minute = 60_000;

/** How long to wait after so many failures in a row. */
const updateRetryDelays: readonly number[] = [minute, 5 * minute, 15 * minute];

/** How long to wait after more failures than these. */
const defaultUpdateRetry = 60 * minute;

const updateCheckInterval = 4 * 60 * minute;

export interface CheckSchedule {
  /** Checks again soon, and less soon after each further failure. */
  failed(): void;
  succeeded(): void;
  stop(): void;
}

/** Checks again and again while the application runs. */
export function createCheckSchedule(check: () => void): CheckSchedule {
  let failures = 0;
  let cancelRetry = () => {};
  const stopInterval = every(updateCheckInterval, check);
  return {
    failed() {
      cancelRetry();
      cancelRetry = after(updateRetryDelays[failures] ?? defaultUpdateRetry, check);
      failures += 1;
    },
    succeeded() {
      failures = 0;
      cancelRetry();
    },
    stop() {
      stopInterval();
      cancelRetry();
    },
  };
}
