import type { BootHealthHandle } from './boot-health.ts';

// The deadline counts from the start of the process.
const START_DEADLINE_MILLISECONDS = 60_000; // a slow disk and a cold cache included
const SHELL_DEADLINE_MILLISECONDS = 15_000; // now a person wonders, and starts the application again

export interface BootWatchdog {
  /** Whether the application should long be usable and isn't. */
  pastShellDeadline(): boolean;
  /** Stops the watch, for a page that waits until a person opens its link: nobody can tell how long that takes. */
  stop(): void;
}

/** Notes a start that doesn't come to its end. */
export function startBootWatchdog(
  health: Pick<BootHealthHandle, 'stage' | 'markDeadlinePassed'>,
): BootWatchdog {
  let isStopped = false;
  const timer = setTimeout(
    () => health.markDeadlinePassed(),
    START_DEADLINE_MILLISECONDS - performance.now(),
  ).unref();
  return {
    pastShellDeadline: () =>
      !isStopped &&
      health.stage() !== 'home-ready' &&
      performance.now() > SHELL_DEADLINE_MILLISECONDS,
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}
