import { join } from 'node:path';
import { waitAtMost } from '@zorlen/core';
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
  /** Starts the application again with these arguments if it ends. */
  startAgain(args: readonly string[]): void;
}

const CLOSE_MILLISECONDS = 3000; // a browser that hangs is ended after it

/** The window, the ways out of it and the end of the application need each other. */
export function connectMainWindow(
  { settings, log, health, shell, report, onSignal, exit }: Foundation,
  hosts: Hosts,
  { preload, bootstrap }: MainPage,
  { recoveryPage, onStay }: MainWindowSurroundings,
): ConnectedWindow {
  const { dialogs, system } = shell;
  let nextStart: readonly string[] | undefined;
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
      nextStart = undefined;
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
  const end = async (ended: LaunchEnd) => {
    health.end(ended);
    await waitAtMost(CLOSE_MILLISECONDS, mainWindow.close());
    await shell.close(); // takes long when the browser is slow, and a person may start the application meanwhile
    await log.flush();
    if (nextStart) system.relaunch(nextStart);
    exit(0);
  };
  const quit = (ended: LaunchEnd = 'clean') => {
    ending ??= end(ended);
  };
  const askToQuit = async (reason: string, ended?: LaunchEnd) => {
    if (await prepareToQuit('quit', reason)) quit(ended);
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
  });
  return {
    mainWindow,
    recovery,
    refreshRecovery: recoveryWindow.refresh,
    prepareToInstall: shutdown.prepareToInstall,
    quit: () => quit(),
    isQuitting: () => shutdown.isQuitting,
    startAgain(args) {
      nextStart = args;
    },
  };
}
