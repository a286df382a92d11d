import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { openShell, singleInstance } from '@zorlen/desktop-shell';
import type { Shell } from '@zorlen/desktop-shell';
import { createDiagnosticsLog } from '@zorlen/diagnostics-log';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { flushDesktopErrorReporting, reportDesktopSignal } from '../diagnostics/error-reporting.ts';
import type { DesktopSignal, ErrorReportingClient } from '../diagnostics/error-reporting.ts';
import { startBootHealth } from '../health/boot-health.ts';
import type { BootHealthHandle } from '../health/boot-health.ts';
import { failBootstrap } from '../health/start-failure.ts';
import { replaceFileSync } from '../replace-file.ts';
import type { Settings } from '../settings.ts';
import { version } from '../version.ts';
import { openApplication } from './open-application.ts';

/** What stands before anything that may fail. */
export interface Foundation {
  readonly settings: Settings;
  /** With what the application was started. */
  readonly args: readonly string[];
  readonly log: DiagnosticsLog;
  readonly health: BootHealthHandle;
  readonly shell: Shell;
  report(signal: DesktopSignal): void;
  /** Names what comes next, for the person whom it fails. */
  atStep(name: string): void;
  /** Called with the arguments of everybody who starts the application while it runs. */
  onSecondLaunch(handler: (args: readonly string[]) => void): void;
}

/** Starts the application, or hands the arguments to the one that runs. */
export async function bootstrapDesktopApp(
  settings: Settings,
  args: readonly string[],
): Promise<void> {
  const { userData } = settings;
  let secondLaunch: ((args: readonly string[]) => void) | undefined;
  const isFirst = await singleInstance(userData, [...args], (others) => secondLaunch?.(others));
  if (!isFirst) return;

  // Stores that a person wants reset are moved aside here, before anything opens them.
  const health = startBootHealth({
    path: join(userData, 'boot-health.json'),
    build: version,
    version,
    launchId: randomUuid(),
    safeModeRequested: args.includes('--safe-mode'),
    writeFile: replaceFileSync,
  });
  const log = createDiagnosticsLog({ directory: join(userData, 'logs'), producer: 'main' });
  log.log('info', 'main.started', { version, mode: health.mode });
  const shell = openShell({
    dataFolder: userData,
    headless: settings.headless,
    ...(settings.browserProgram && { browserProgram: settings.browserProgram }),
    warn: (message) => log.log('warn', 'main.shell', { message }),
  });

  let bootstrapStep = 'start';
  const errorReporting: ErrorReportingClient | undefined = undefined; // none is available yet
  const report = (signal: DesktopSignal) => reportDesktopSignal(signal, errorReporting);
  try {
    await openApplication({
      settings,
      args,
      log,
      health,
      shell,
      report,
      atStep: (name) => {
        bootstrapStep = name;
      },
      onSecondLaunch: (handler) => {
        secondLaunch = handler;
      },
    });
  } catch (error) {
    if (settings.headless) throw error; // nobody would see the dialog
    await failBootstrap(error, {
      log,
      shell,
      report,
      step: bootstrapStep,
      downloadPage: settings.downloadPage,
      flushReports: () => flushDesktopErrorReporting(errorReporting),
      exit: (code) => process.exit(code),
    });
  }
}
