/*
 * Builds a function that asks whether to restart in safe mode and restarts on a yes. Calls to it
 * share one flag, so a call made while a box is open does nothing.
 */
import type { Dialogs } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { LaunchMode } from './launch-record.ts';

export interface SafeModeOfferOptions {
  readonly mode: LaunchMode;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  restartInSafeMode(): Promise<unknown>;
}

/** Asks a person who starts the running application in safe mode whether it may restart. */
export function createSafeModeOffer(options: SafeModeOfferOptions): () => Promise<void> {
  let isShowing = false;

  return async function offerSafeModeRestart() {
    if (isShowing || options.mode !== 'normal') return;
    // Set before the first await, so a second call in the same tick already sees it.
    isShowing = true;
    try {
      const choice = await options.dialogs.message({
        type: 'question',
        title: 'Qiv',
        message: 'Restart Qiv in safe mode?',
        detail:
          'Qiv is already running. Safe mode starts it again with only Home and fewer features, for one launch.',
        buttons: ['Restart in Safe Mode', 'Not Now'],
        default: 0,
        cancel: 1,
      });
      if (choice === 0) await options.restartInSafeMode();
    } catch (error) {
      // Covers a failed box and a failed restart alike; the returned promise still resolves.
      options.log.log('error', 'main.safe-mode-prompt-failed', error);
    } finally {
      // Without this reset, one failure would block each later offer.
      isShowing = false;
    }
  };
}
