import { messageOf } from '@zorlen/core';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import { pageLoadedChannel } from '@zorlen/page-channels';
import { forwardRendererDiagnostics } from '../diagnostics/renderer-diagnostics.ts';
import { rendererReloadStep } from '../health/renderer-reload.ts';
import {
  defaultWindowState,
  leaveRoomForTitle,
  readWindowState,
  writeWindowState,
} from '../window-state.ts';
import { createPageRecovery } from './page-recovery.ts';
import type { PageRecoveryOptions } from './page-recovery.ts';

export interface MainWindowOptions extends PageRecoveryOptions {
  readonly shell: Pick<Shell, 'on' | 'openWindow' | 'system'>;
  /** Where the window's place is kept. */
  readonly statePath: string;
  readonly preload: string;
  readonly arguments: readonly string[];
  /** The page has loaded, for the first time or again. */
  onLoaded(): void;
  /** The person closed the window, or wants to while its page still holds something. */
  onClose(): void;
  /** The browser has ended by faults so often that the window doesn't come back. */
  onLost(): void;
}

export interface MainWindow {
  /** The pages that may hold something: one that never loaded doesn't. */
  pagesThatCanSave(): ShellWindow[];
  /** Opens it, at the route, unless it is open already. */
  ensure(route?: string): Promise<ShellWindow>;
  /** Brings it to the front, if it is open. */
  focus(): Promise<void>;
  /** Opens it or brings it to the front. Gives another link to it where a person's own browser shows it. */
  show(): Promise<string | undefined>;
  /** Settles when the window is gone and its place is written down. */
  close(): Promise<void>;
}

export function createMainWindow(options: MainWindowOptions): MainWindow {
  const { shell, log, statePath, preload, onClose } = options;
  let opened: Promise<ShellWindow> | undefined;
  const loaded = new Set<ShellWindow>();
  let stateWritten: Promise<void> | undefined;

  const open = async (route: string): Promise<ShellWindow> => {
    const workAreas = await shell.system.workAreas();
    const saved = await readWindowState(statePath, workAreas);
    const state = saved ? leaveRoomForTitle(saved, workAreas) : defaultWindowState(workAreas);
    const window = await shell.openWindow({
      route,
      preload,
      arguments: options.arguments,
      ...(state && { state }),
    });
    forwardRendererDiagnostics(window, log, {
      recover: createPageRecovery(window, options),
      report: options.report,
    });
    window.on('closing', onClose);
    window.once('closed', (isLost) => {
      opened = undefined;
      loaded.delete(window);
      stateWritten = writeState(window);
      if (window.newLink && !options.isQuitting()) {
        console.log('Qiv’s page was closed, so Qiv ends, unless an agent works.');
      }
      if (!isLost || options.isQuitting()) onClose();
      else if (isWorthReopening()) void reopen(window.route);
      else options.onLost();
    });
    return window;
  };

  let losses: readonly number[] = [];
  const isWorthReopening = () => {
    const { step, deaths } = rendererReloadStep(losses, performance.now());
    losses = deaths;
    return step !== 'stop';
  };

  /** The browser has ended by a fault, so the window comes back as it was. */
  const reopen = async (route: string): Promise<void> => {
    log.log('warn', 'main.browser-lost', { count: losses.length });
    try {
      await ensure(route);
    } catch (error) {
      log.log('error', 'main.window-failed', error);
      onClose();
    }
  };

  /** Writes the window's place down. A failure must not keep the window from closing. */
  const writeState = async (window: ShellWindow): Promise<void> => {
    if (window.newLink) return; // the person's own browser keeps it
    try {
      await writeWindowState(statePath, await window.state());
    } catch (error) {
      log.log('warn', 'window-state.write-failed', { message: messageOf(error) });
    }
  };

  const ensure = (route = '/') => {
    opened ??= open(route);
    opened.catch(() => {
      opened = undefined;
    });
    return opened;
  };

  shell.on(pageLoadedChannel, (page) => {
    loaded.add(page);
    options.onLoaded();
  });

  return {
    pagesThatCanSave: () => [...loaded],
    ensure,
    async focus() {
      await (await opened)?.focus();
    },
    async show() {
      const window = await ensure();
      if (window.newLink) return window.newLink();
      await window.focus();
      return undefined;
    },
    async close() {
      await (await opened)?.close();
      await stateWritten;
    },
  };
}
