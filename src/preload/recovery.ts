import type { Unsubscribe } from '@zorlen/core';
import { bridge } from '@zorlen/desktop-shell/page';
import {
  recoveryActionChannel,
  recoveryChangeChannel,
  recoveryStateChannel,
} from '@zorlen/page-channels';
import type { RecoveryAction, RecoveryState } from '@zorlen/page-channels';

/** All that the recovery page can do, as the global `qivRecovery`. */
export interface QivRecovery {
  state(): Promise<RecoveryState>;
  /** Settles when the action is done. */
  act(action: RecoveryAction): Promise<void>;
  onChange(listener: (state: RecoveryState) => void): Unsubscribe;
}

bridge.expose('qivRecovery', {
  state: () => bridge.invoke(recoveryStateChannel, undefined) as Promise<RecoveryState>,
  act: async (action) => void (await bridge.invoke(recoveryActionChannel, action)),
  onChange: (listener) =>
    bridge.on(recoveryChangeChannel, (state) => listener(state as RecoveryState)),
} satisfies QivRecovery);
