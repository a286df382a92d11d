/*
 * Keeps at most one recovery window and answers its page over two channels, one for the state and
 * one for actions. A request is first checked for its sender, then parsed, then carried out; after
 * an action the page is posted a new state. An action that fails rejects the page's request with
 * its message and posts nothing. The state is put together anew each time, so no copy of it can go
 * stale.
 */
import type { Shell, ShellWindow, WindowState } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import {
  recoveryActionChannel,
  recoveryChangeChannel,
  recoveryStateChannel,
} from '@zorlen/page-channels';
import type { RecoveryAction, RecoveryState } from '@zorlen/page-channels';
import { readPendingResets, requestReset } from './pending-resets.ts';
import { parseRecoveryAction } from './recovery-action.ts';
import type { RecoveryHooks } from './recovery-hooks.ts';
import type { RecoveryUpdates } from './recovery-updates.ts';

export interface RecoveryWindowOptions extends Pick<
  RecoveryHooks,
  'restartInSafeMode' | 'restartNormally'
> {
  readonly shell: Pick<Shell, 'handle' | 'openWindow' | 'system'>;
  readonly log: Pick<DiagnosticsLog, 'filePath'>;
  readonly userData: string;
  /** The script that gives the page its bridge. */
  readonly preload: string;
  /**
   * Without it `canDownload` is false, and `download-qiv` is refused even if the page asks.
   */
  readonly downloadPage?: string | undefined;
  readonly updates: RecoveryUpdates;
  copyDiagnostics(): Promise<void>;
}

export interface RecoveryWindow {
  /** Opens it, or brings it to the front. The trigger is what led to it. */
  open(trigger: string): Promise<void>;
  /** Shows how things stand now. */
  refresh(): void;
}

/** The page stands by itself, so it works also where the interface doesn't. */
const route = '/recovery/index.html';

/** Displays aren't asked for their size: the page that would answer may be the one that hangs. */
const windowPlace: WindowState = {
  bounds: { x: 80, y: 60, width: 640, height: 760 },
  maximized: false,
  fullScreen: false,
};

export function createRecoveryWindow(options: RecoveryWindowOptions): RecoveryWindow {
  const { shell, log, userData, preload, downloadPage, updates } = options;
  // Holds the promise and not the window, so that a second call during the opening shares the same
  // window. It is undefined again once the window closes or fails to open.
  let opened: Promise<ShellWindow> | undefined;
  // The latest trigger, also when the window was open already. Only `menu` is told apart from the
  // others.
  let openedBy = '';

  const state = (): RecoveryState => ({
    isFromMenu: openedBy === 'menu',
    update: updates.state(),
    pendingResets: readPendingResets(userData),
    canDownload: downloadPage !== undefined,
  });
  const refresh = () => {
    // Does nothing without a window; one that is still opening gets the state once it is there.
    opened?.then((window) => window.post(recoveryChangeChannel, state())).catch(() => {}); // it is gone
  };

  const act = async (action: RecoveryAction): Promise<void> => {
    switch (action.type) {
      case 'restart': {
        const restart = action.mode === 'safe' ? 'restartInSafeMode' : 'restartNormally';
        // Thrown so that the page has a message to show; a plain return would look like success.
        if (!(await options[restart]())) throw new Error('Qiv stayed open.');
        break;
      }
      case 'reset':
        // Only writes the request down. The refresh below reads it back from the file, which is
        // how the page learns of it.
        requestReset(userData, action.store);
        break;
      case 'cancel-auto-install':
        updates.cancelAutoInstall();
        break;
      case 'install-update':
        await updates.install();
        break;
      case 'check-for-updates':
        await updates.check();
        break;
      case 'download-qiv':
        if (downloadPage === undefined) throw new Error('There is no page to download Qiv from.');
        await shell.system.openExternal(downloadPage);
        break;
      case 'show-logs':
        await shell.system.revealFile(log.filePath);
        break;
      case 'copy-diagnostics':
        await options.copyDiagnostics();
    }
    refresh();
  };

  const checkSender = async (page: ShellWindow) => {
    // With no window open this compares with undefined and refuses every page. A request that
    // comes during the opening waits for its outcome.
    if (page !== (await opened)) throw new Error('Only the recovery window may ask for this.');
  };
  shell.handle(recoveryStateChannel, async (page) => {
    await checkSender(page);
    return state();
  });
  shell.handle(recoveryActionChannel, async (page, value) => {
    await checkSender(page);
    const action = parseRecoveryAction(value);
    if (!action) throw new Error('The recovery window can’t do this.');
    return act(action);
  });

  const open = async (): Promise<ShellWindow> => {
    const place = { state: windowPlace, isPrivate: true };
    const recovery = await shell.openWindow({ route, preload, arguments: [], ...place });
    // Without this, the next `open` would try to focus a window that has closed.
    return recovery.once('closed', () => {
      opened = undefined;
    });
  };

  return {
    async open(trigger) {
      // Set before the refresh, so that the posted state already tells of this trigger.
      openedBy = trigger;
      opened ??= open();
      refresh();
      try {
        await (await opened).focus();
      } catch (error) {
        // A rejected promise that stayed here would make every later `open` fail too, without
        // another try.
        opened = undefined;
        throw error;
      }
    },
    refresh,
  };
}
