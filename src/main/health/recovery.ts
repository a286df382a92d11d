import type { Dialogs } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';

export interface RecoveryOptions {
  /** Lets the pages save and ends the hosts; false when the application stays. */
  prepareToQuit(purpose: 'restart' | 'quit', reason: string): Promise<boolean>;
  /** Starts the application again with these switches once this process has ended. */
  relaunch(switches: readonly string[]): void;
  quit(): void;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
}

export interface RecoveryHooks {
  /** Offers a way out when the pages don't work; the trigger tells the log what happened. */
  openRecovery(trigger: string): Promise<void>;
  /** False when the application stays open. */
  restartInSafeMode(): Promise<boolean>;
  restartNormally(): Promise<boolean>;
}

export function createRecoveryHooks(options: RecoveryOptions): RecoveryHooks {
  const { dialogs, log } = options;
  let isShowing = false;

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
  const restartInSafeMode = () => restart('safe-mode', ['--safe-mode']);
  const actions = [
    restartInSafeMode,
    async () => {
      if (await options.prepareToQuit('quit', 'recovery')) options.quit();
    },
  ];

  return {
    async openRecovery(trigger) {
      log.log('warn', 'main.recovery-opened', { trigger });
      if (isShowing) return;
      isShowing = true;
      try {
        const choice = await dialogs.message({
          type: 'warning',
          title: 'Qiv Recovery',
          message: 'Qiv isn’t starting as it should',
          detail: 'Choose how to continue. Nothing here deletes your projects or files.',
          buttons: ['Restart in Safe Mode', 'Quit'],
          default: 0,
          cancel: -1, // a person who closes the box goes on waiting
        });
        await actions[choice]?.();
      } finally {
        isShowing = false;
      }
    },
    restartInSafeMode,
    restartNormally: () => restart('restart-normally', []),
  };
}
