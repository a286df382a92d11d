import type { RecoveryUpdate } from '@zorlen/page-channels';
import type { Updater } from '../updates/status.ts';

/** What a person can do about an update where the application's own page doesn't work. */
export interface RecoveryUpdates {
  state(): RecoveryUpdate;
  check(): Promise<void>;
  install(): Promise<void>;
  cancelAutoInstall(): void;
}

/** The updater is asked for only when the recovery window is open. */
export function recoveryUpdatesOf(updater: () => Updater): RecoveryUpdates {
  return {
    state() {
      const { phase, message, version, installsWhenReady } = updater().news();
      return {
        status: message,
        canCheck: phase !== 'disabled',
        canInstall: phase === 'ready' || phase === 'restart-blocked',
        ...(installsWhenReady && {
          autoInstall: `Qiv restarts as soon as ${version ?? 'the next release'} is ready, and installs it.`,
        }),
      };
    },
    check: () => updater().check(),
    install: () => updater().install(),
    cancelAutoInstall: () => updater().cancelInstall(),
  };
}
