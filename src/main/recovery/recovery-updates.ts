import type { RecoveryUpdate } from '../../preload/recovery-channels.ts';

/** What a person can do about an update where the application's own page doesn't work. */
export interface RecoveryUpdates {
  state(): RecoveryUpdate;
  check(): Promise<void>;
  install(): Promise<void>;
  cancelAutoInstall(): void;
}

/** For copies that have no updater. */
export const noUpdates: RecoveryUpdates = {
  state: () => ({ status: 'This copy of Qiv has no updater.', canCheck: false, canInstall: false }),
  check: refuse,
  install: refuse,
  cancelAutoInstall() {},
};

async function refuse(): Promise<never> {
  throw new Error('This copy of Qiv has no updater.');
}
