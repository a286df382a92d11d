import { after, every } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { UpdatePhase } from '@zorlen/page-channels';

type TriggerReason = 'online' | 'resume';

export interface UpdateTriggerOptions {
  isOnline(): boolean;
  phase(): UpdatePhase;
  check(): void;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** Calls back each time that the computer wakes. Returns the way to stop. */
  onResume(handler: () => void): () => void;
  readonly now?: () => number;
  readonly scheduleOnce?: typeof after;
  readonly poll?: typeof every;
}

const updateTriggerSettleDelay = 10_000; // milliseconds; a network takes some seconds to come back
const updateTriggerMinimumGap = 10 * 60_000;
const updateOnlinePollInterval = 30_000;

/** Phases in which a check would come to nothing or get in the way. */
const restingPhases: ReadonlySet<UpdatePhase> = new Set(['disabled', 'restarting', 'saving']);

/** Checks for updates also when the computer wakes and when its network comes back. Returns the way to stop. */
export function startUpdateTriggers(options: UpdateTriggerOptions): () => void {
  const { isOnline, phase, check, log } = options;
  const { now = Date.now, scheduleOnce = after, poll = every } = options;
  let wasOnline = isOnline();
  let cancelScheduled: (() => void) | undefined;
  let lastCheck = -Infinity;

  const fire = (reason: TriggerReason) => {
    cancelScheduled = undefined;
    if (restingPhases.has(phase())) return;
    if (!isOnline()) {
      wasOnline = false;
      return;
    }
    lastCheck = now();
    log.log('info', 'updater.triggered', { reason });
    check();
  };
  const request = (reason: TriggerReason) => {
    const delay = Math.max(updateTriggerSettleDelay, lastCheck + updateTriggerMinimumGap - now());
    cancelScheduled ??= scheduleOnce(delay, () => fire(reason));
  };

  const stopListening = options.onResume(() => request('resume'));
  const stopPolling = poll(updateOnlinePollInterval, () => {
    const isOnlineNow = isOnline();
    if (isOnlineNow && !wasOnline) request('online');
    wasOnline = isOnlineNow;
  });
  return () => {
    stopListening();
    stopPolling();
    cancelScheduled?.();
  };
}
