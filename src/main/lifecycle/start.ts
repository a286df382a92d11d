import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { messageOf, randomUuid } from '@zorlen/core';
import { openShell, singleInstance, storedPages, WindowClosedError } from '@zorlen/desktop-shell';
import type { Shell } from '@zorlen/desktop-shell';
import { createDiagnosticsLog } from '@zorlen/diagnostics-log';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { programFolder, version } from '../../version.ts';
import { gpuProcessGoneSignal } from '../diagnostics/desktop-signals.ts';
import {
  flushDesktopErrorReporting,
  reportDesktopSignal,
  reportToLog,
  type DesktopSignal,
} from '../diagnostics/error-reporting.ts';
import { startBootHealth } from '../health/boot-health.ts';
import type { BootHealthHandle } from '../health/boot-health.ts';
import { failBootstrap } from '../health/start-failure.ts';
import { applyPendingResets } from '../recovery/apply-pending-resets.ts';
import { replaceFileSync } from '../replace-file.ts';
import type { Settings } from '../settings.ts';
import { readDesktopHostBuild } from '../updates/identity/host-build.ts';
import { relaunchAppImage } from '../updates/routes/relaunch.ts';

/** What stands before anything that may fail. */
export interface Foundation {
  readonly settings: Settings;
  /** The arguments that the application was started with. */
  readonly args: readonly string[];
  readonly log: DiagnosticsLog;
  readonly health: BootHealthHandle;
  readonly shell: Shell;
  report(signal: DesktopSignal): void;
  /** Names what comes next, for the person whom it fails. */
  atStep(name: string): void;
  /** The handler hears of everybody who starts the application while it runs, also of earlier ones. */
  onSecondLaunch(handler: SecondLaunchHandler): void;
  /** The handler runs when the system or a terminal ends the application. Until it is set there is nothing to save. */
  onSignal(handler: SignalHandler): void;
  /** Ends the process and all that it started. */
  exit(code: number): void;
}

/** What another start brings. */
export interface SecondLaunch {
  readonly args: readonly string[];
  /** Whether it was started from another copy of the application. */
  readonly isOtherProgram: boolean;
}

/** The handler may return a text for whoever started the application there, or `false` when this one is ending. */
type SecondLaunchHandler = (launch: SecondLaunch) => Promise<string | false | undefined>;
type SignalHandler = (signal: string) => void;

const programSwitch = '--program=';
/** An image lies in another folder at each start, but has a name for its build. */
const ownProgram = programSwitch + (readDesktopHostBuild(programFolder) || programFolder);

/** Starts the application, or hands the arguments to the one that runs. */
export async function bootstrapDesktopApp(
  settings: Settings,
  args: readonly string[],
): Promise<void> {
  const { userData } = settings;
  const canTakeLaunches = Promise.withResolvers<void>();
  let takeLaunch: SecondLaunchHandler = async () => undefined;
  let bootstrapStep = 'open-data-folder';
  let foundation: ReturnType<typeof layFoundation> | undefined;
  try {
    const instance = await singleInstance(userData, [...args, ownProgram], async (others) => {
      await canTakeLaunches.promise;
      return takeLaunch({
        args: others.filter((arg) => !arg.startsWith(programSwitch)),
        isOtherProgram: !others.includes(ownProgram),
      });
    });
    if (!instance.isFirst) {
      console.log(instance.answer ?? 'Qiv is running already.');
      return;
    }

    foundation = layFoundation(userData, settings);
    if (instance.hasWaited && process.env['APPIMAGE']) {
      foundation.shell.system.relaunch(args); // by now, a newer image may have taken the place of this one
      return foundation.exit(0);
    }
    noteProgram(userData);
    applyPendingResets({
      ...foundation,
      userData,
      pages: storedPages(userData),
      stamp: new Date().toISOString().replaceAll(':', '-'),
    });
    const health = startBootHealth({
      path: join(userData, 'boot-health.json'),
      build: readDesktopHostBuild(programFolder) || version,
      version,
      launchId: randomUuid(),
      safeModeRequested: args.includes('--safe-mode'),
      writeFile: replaceFileSync,
    });
    const { log, shell, report } = foundation;
    log.log('info', 'main.started', { version, mode: health.mode });
    shell.onGraphicsGone(() => {
      health.noteGpuProcessGone();
      report(gpuProcessGoneSignal('unknown', undefined, health.mode !== 'normal')); // the browser doesn't tell why
    });
    await openUnlessClosed({
      ...foundation,
      settings,
      args,
      health,
      atStep: (name) => {
        bootstrapStep = name;
      },
      onSecondLaunch(handler) {
        takeLaunch = handler;
        canTakeLaunches.resolve();
      },
      onSignal: listenToSignals(() => {
        health.end('clean');
        process.exit(0); // all that it started ends with it
      }),
    });
  } catch (error) {
    if (settings.headless) throw error; // nobody would see the dialog
    console.error(messageOf(error)); // the dialog gives advice, not reasons
    // A dialog needs a folder that can be written.
    foundation ??= layFoundation(temporaryFolder(), settings);
    const { log } = foundation;
    await failBootstrap(error, {
      ...foundation,
      step: bootstrapStep,
      downloadPage: settings.downloadPage,
      flushReports: () => flushDesktopErrorReporting(reportToLog(log)),
    });
  }
}

/** Whoever installs packages looks there, and takes none away from a running copy. */
function noteProgram(userData: string): void {
  try {
    writeFileSync(join(userData, 'instance-program'), resolve(programFolder));
  } catch {
    // The disk may be full, which the application says where it matters.
  }
}

/** Gives the way to put another handler in place of the first. */
function listenToSignals(handler: SignalHandler): Foundation['onSignal'] {
  // A terminal that is closed hangs up. Windows' console then leaves the process some ten seconds.
  for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => handler(signal));
  }
  return (next) => {
    handler = next;
  };
}

/** A person who closes the window before there is anything in it wants the application to end. */
async function openUnlessClosed(app: Foundation): Promise<void> {
  const { shell, atStep } = app;
  try {
    atStep('serve-pages');
    await shell.servePages({ fileFor: () => undefined, headers: () => ({}) }); // a browser begins with a page
    // These take longest, so they start before the rest of the program is loaded: that holds up all else.
    const browserStarted = shell.system.workAreas();
    browserStarted.catch(() => undefined); // whoever waits for it is told
    await nextTurn();
    const { buildInterface } = await import('../interface/build-interface.ts');
    const interfaceBuilt = buildInterface(join(app.settings.userData, 'interface'));
    interfaceBuilt.catch(() => undefined);
    const { openApplication } = await import('./open-application.ts');
    await openApplication(app, { browserStarted, interfaceBuilt });
  } catch (error) {
    if (!(error instanceof WindowClosedError)) throw error;
    app.health.end('user-closed-window');
    app.onSecondLaunch(async () => false);
    app.exit(0);
  }
}

/** What a start that fails needs as well. */
function layFoundation(
  dataFolder: string,
  { headless, browserProgram, modelKey }: Settings,
): Pick<Foundation, 'exit' | 'log' | 'report' | 'shell'> {
  const log = createDiagnosticsLog({ directory: join(dataFolder, 'logs'), producer: 'main' });
  const restartEnvironment = modelKey ? { QIV_MODEL_KEY: modelKey } : {};
  const { APPIMAGE: image } = process.env;
  const shell = openShell({
    dataFolder,
    headless,
    ...(browserProgram && { browserProgram }),
    restartEnvironment,
    ...(image && {
      // The program itself is gone once its image is closed.
      relaunch(args) {
        relaunchAppImage(image, args, restartEnvironment).catch((error: unknown) => {
          log.log('error', 'main.relaunch-failed', error);
        });
      },
    }),
    warn: (message) => log.log('warn', 'main.shell', { message }),
  });
  return {
    log,
    shell,
    report: (signal) => reportDesktopSignal(signal, reportToLog(log)),
    exit: (code) => void shell.close().finally(() => process.exit(code)),
  };
}

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-failed-start-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
