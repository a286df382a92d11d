import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { RecoveryWindow } from './recovery-window.ts';

export interface RecoveryOptions {
  /** Lets the pages save and ends the hosts. Returns false when the application stays. */
  prepareToQuit(purpose: 'restart', reason: string): Promise<boolean>;
  /** Starts the application again with these switches once this process has ended. */
  relaunch(switches: readonly string[]): void;
  quit(): void;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly controller: Pick<RecoveryWindow, 'open'>;
}

export interface RecoveryHooks {
  /** Offers ways out when the pages don't work; the trigger tells the log what happened. */
  openRecovery(trigger: string): Promise<void>;
  /** Returns false when the application stays open. */
  restartInSafeMode(): Promise<boolean>;
  restartNormally(): Promise<boolean>;
}

export function createRecoveryHooks(options: RecoveryOptions): RecoveryHooks {
  const { log, controller } = options;
  const restart = async (reason: string, switches: readonly string[]): Promise<boolean> => {
    if (!(await options.prepareToQuit('restart', reason))) return false;
    try {
      options.relaunch(switches);
    } catch (error) {
      log.log('error', 'main.relaunch-failed', error);
    }
    options.quit();
    return true;
  };
  return {
    async openRecovery(trigger) {
      log.log('warn', 'main.recovery-opened', { trigger });
      try {
        await controller.open(trigger);
      } catch (error) {
        log.log('error', 'main.recovery-failed', error);
      }
    },
    restartInSafeMode: () => restart('safe-mode', ['--safe-mode']),
    restartNormally: () => restart('restart-normally', []),
  };
}
