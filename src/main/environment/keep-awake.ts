import { every } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';

export interface KeepAwakeOptions {
  /** Gives the machines that a program is being sent to. */
  streamingMachines(): Promise<readonly unknown[]>;
  readonly blocker: {
    /** Keeps the computer awake until the returned function is called. */
    hold(): () => void;
  };
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly intervalMilliseconds?: number;
}

/** Keeps the computer awake while it streams to machines, which would stop in the middle. Returns the way to stop. */
export function keepAwakeWhileStreaming({
  streamingMachines,
  blocker,
  log,
  intervalMilliseconds = 20_000,
}: KeepAwakeOptions): () => void {
  let release: (() => void) | undefined;
  let isChecking = false;
  let isStopped = false;

  const check = async () => {
    if (isChecking) return;
    isChecking = true;
    try {
      const machines = await streamingMachines();
      if (isStopped) return;
      if (machines.length === 0 && release) {
        release();
        release = undefined;
        log.log('info', 'keep-awake', { held: false });
      } else if (machines.length > 0 && !release) {
        release = blocker.hold();
        log.log('info', 'keep-awake', { held: true, machines });
      }
    } catch (error) {
      log.log('error', 'keep-awake-unknown', error);
    } finally {
      isChecking = false;
    }
  };

  const stopTimer = every(intervalMilliseconds, () => void check());
  return () => {
    isStopped = true;
    stopTimer();
    release?.();
    release = undefined;
  };
}
