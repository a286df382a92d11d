import { join } from 'node:path';
import { waitAtMost } from '@zorlen/core';
import type { MessageBox } from '@zorlen/desktop-shell';
import { writeBootstrap } from '@zorlen/page-channels';
import type { BootstrapArgument } from '@zorlen/page-channels';
import type { LaunchEnd } from '../health/launch-record.ts';
import { createRecoveryHooks } from '../recovery/recovery-hooks.ts';
import type { RecoveryHooks } from '../recovery/recovery-hooks.ts';
import { createRecoveryWindow } from '../recovery/recovery-window.ts';
import type { RecoveryWindowOptions } from '../recovery/recovery-window.ts';
import { createMainWindow } from './main-window.ts';
import type { MainWindow } from './main-window.ts';
import { askRendererToQuiesce } from './quiesce-pages.ts';
import { createShutdown } from './shutdown.ts';
import type { Hosts } from './start-hosts.ts';
import type { Foundation } from './start.ts';

export interface MainPage {
  /** The script that runs in the page before the page's own. */
  readonly preload: string;
  readonly bootstrap: BootstrapArgument;
}

export interface MainWindowSurroundings {
  /** The page that a person gets when the window's own doesn't work. */
  readonly recoveryPage: Pick<RecoveryWindowOptions, 'copyDiagnostics' | 'preload' | 'updates'>;
  /** Hears that the application goes on after it was to end. */
  onStay(): void;
}

export interface ConnectedWindow {
  readonly mainWindow: MainWindow;
  readonly recovery: RecoveryHooks;
  /** Shows in the recovery window, if it is open, how things stand now. */
  refreshRecovery(): void;
  /** Installs an update while the application is down, which then has to quit; true only when that worked. */
  prepareToInstall(commit: () => Promise<void>): Promise<boolean>;
  /** Ends the application once its work is saved. */
  quit(): void;
  isQuitting(): boolean;
}

const CLOSE_MILLISECONDS = 3000; // a browser that hangs is ended after it

const browserLost: MessageBox = {
  type: 'error',
  title: 'Qiv',
  message: 'The browser that shows Qiv failed three times within five minutes, so Qiv ends.',
  detail:
    'Your work is saved, except perhaps for what you typed last. Start Qiv again. If this keeps happening, update your browser.',
  buttons: ['OK'],
};

/** The window, the ways out of it and the end of the application need each other. */
export function connectMainWindow(
  { settings, log, health, shell, report, onSignal, exit }: Foundation,
  hosts: Hosts,
  { preload, bootstrap }: MainPage,
  { recoveryPage, onStay }: MainWindowSurroundings,
): ConnectedWindow {
  const { dialogs, system } = shell;
  const terminated = Promise.withResolvers<true>();
  let isTerminated = false;
  const shutdown = createShutdown({
    log,
    services: hosts.services,
    quiescePages: (boundMilliseconds, attemptId) => {
      const pages = mainWindow.pagesThatCanSave();
      return askRendererToQuiesce({ shell, pages, boundMilliseconds, attemptId });
    },
    confirmLoss: (losses) => Promise.race([terminated.promise, askWhetherToQuit(losses)]),
    isTerminated: () => isTerminated,
    endUtilities: () => hosts.end(),
    onStay() {
      // The person may have closed it to quit.
      mainWindow.ensure().then(onStay, (error: unknown) => {
        log.log('error', 'main.window-failed', error);
      });
    },
  });
  const { prepareToQuit } = shutdown;

  const askWhetherToQuit = async (losses: readonly string[]) => {
    const choice = await dialogs.message({
      type: 'question',
      title: 'Qiv',
      message: 'Quit Qiv now?',
      detail: losses.join('\n'),
      buttons: ['Quit Anyway', 'Don’t Quit'],
      default: 1,
      cancel: 1,
    });
    return choice === 0;
  };

  let ending: Promise<void> | undefined;
  const end = async (ended: LaunchEnd, code: number) => {
    health.end(ended);
    await waitAtMost(CLOSE_MILLISECONDS, mainWindow.close());
    await shell.close();
    await log.flush();
    exit(code);
  };
  const quit = (ended: LaunchEnd = 'clean', code = 0) => {
    ending ??= end(ended, code);
  };
  const askToQuit = async (reason: string, ended?: LaunchEnd) => {
    if (await prepareToQuit('quit', reason)) quit(ended);
  };
  const endWithoutBrowser = async () => {
    log.log('error', 'main.browser-given-up');
    if (!(await prepareToQuit('quit', 'browser-lost'))) return;
    await dialogs.message(browserLost);
    quit('clean', 1);
  };
  onSignal((signal) => {
    isTerminated = true;
    terminated.resolve(true); // whoever sends it waits for no answer of a person
    void askToQuit(signal);
  });

  const { relaunch } = system;
  const recovery: RecoveryHooks = createRecoveryHooks({
    log,
    prepareToQuit,
    relaunch,
    quit,
    controller: { open: (trigger) => recoveryWindow.open(trigger) },
  });
  const { userData, downloadPage } = settings;
  const recoveryWindow = createRecoveryWindow({
    ...recoveryPage,
    ...recovery,
    shell,
    log,
    userData,
    downloadPage,
  });
  const mainWindow = createMainWindow({
    shell,
    dialogs,
    log,
    report,
    preload,
    statePath: join(userData, 'window-state.json'),
    arguments: [writeBootstrap(bootstrap)],
    isQuitting: () => shutdown.isQuitting,
    openRecovery: recovery.openRecovery,
    onLoaded: () => health.advance('home-ready'),
    onClose: () => void askToQuit('window-closed', 'user-closed-window'),
    onLost: () => void endWithoutBrowser(),
  });
  return {
    mainWindow,
    recovery,
    refreshRecovery: recoveryWindow.refresh,
    prepareToInstall: shutdown.prepareToInstall,
    quit: () => quit(),
    isQuitting: () => shutdown.isQuitting,
  };
}
