/*
 * Handles a start that failed: it logs and reports the error, shows a box with ways out, and exits
 * with a code that depends on the choice. The box is built from a filtered list of actions, and
 * the index that comes back is looked up in that same list. Looking at the logs or opening the
 * download page shows the box again, while the other choices end the loop. The text of the box
 * follows from the error's code.
 */
import type { Dialogs, MessageBox, System } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { describeConsole } from '../diagnostics/describe-console.ts';
import { bootstrapFailedSignal } from '../diagnostics/desktop-signals.ts';
import { errnoOf } from '../diagnostics/errno.ts';
import type { DesktopSignal } from '../diagnostics/error-reporting.ts';

export interface StartFailureOptions {
  /** The start-up step that failed. */
  readonly step: string;
  readonly shell: {
    readonly dialogs: Pick<Dialogs, 'message'>;
    readonly system: Pick<System, 'openExternal' | 'relaunch' | 'revealFile'>;
  };
  readonly log: DiagnosticsLog;
  /** The page with the releases of this copy's channel; without it there is nothing to download. */
  readonly downloadPage?: string | undefined;
  report(signal: DesktopSignal): void;
  flushReports(): Promise<void>;
  exit(code: number): void;
}

/** A person may look at the logs as often as they like, but a shell that answers by itself may not. */
const MAX_SHOWINGS = 64;

/** Tells the person that the application couldn't start, does what they choose, and ends the process. */
export async function failBootstrap(error: unknown, options: StartFailureOptions): Promise<void> {
  const { step, log } = options;
  // Logged before reporting and the box, so the cause is already noted if one of those fails.
  log.log('error', 'main.bootstrap-failed', {
    step,
    errno: errnoOf(error),
    error: describeConsole(error) ?? String(error),
  });
  // Stays 1 unless the box gives another code, so a failure while reporting, flushing or asking
  // also ends with 1.
  let exitCode = 1;
  try {
    options.report(bootstrapFailedSignal(step, error));
    await log.flush(); // the person may look at it now
    await options.flushReports();
    exitCode = await askForWayOut(error, options);
  } catch (failure) {
    log.log('error', 'main.bootstrap-dialog-failed', failure);
  }
  // Writes out what was logged since the first flush, such as a failed box, before the process
  // ends.
  await log.flush();
  options.exit(exitCode);
}

async function askForWayOut(error: unknown, options: StartFailureOptions): Promise<number> {
  const { downloadPage, shell } = options;
  const { dialogs, system } = shell;
  // Without a download page the whole entry goes, not just its button, so indexes keep fitting the
  // list.
  const actions = bootstrapFailureActions.filter(
    ({ action }) => action !== 'download-qiv' || downloadPage !== undefined,
  );
  const dialog = bootstrapFailureDialog(error, options.step, actions);
  for (let showings = 0; showings < MAX_SHOWINGS; showings += 1) {
    // An index outside the list, such as -1, gives undefined here and falls to the default branch,
    // just as Quit does.
    switch (actions[await dialogs.message(dialog)]?.action) {
      case 'restart-safe-mode':
        system.relaunch(['--safe-mode']);
        return 0;
      case 'show-logs':
        // The break leaves only the switch, so the loop shows the box again.
        await system.revealFile(options.log.filePath);
        break;
      case 'download-qiv':
        // The filter above keeps this action only when there is a download page, so the value is
        // defined here.
        await system.openExternal(downloadPage!);
        break;
      default:
        return 1;
    }
  }
  return 1;
}

/**
 * Labels and the cancel index come from the list that is passed in. With all four actions Quit is
 * at 3; without the download it is at 2.
 */
function bootstrapFailureDialog(
  error: unknown,
  step: string,
  actions: readonly StartFailureAction[] = bootstrapFailureActions,
): MessageBox {
  const errno = errnoOf(error);
  const { message, advice } = explain(errno);
  return {
    type: 'error',
    title: 'Qiv',
    message,
    detail: `${advice}\n\nStep: ${step}. Error: ${errno ?? 'unknown'}.`,
    buttons: actions.map(({ button }) => button),
    default: 0,
    cancel: actions.findIndex(({ action }) => action === 'quit'),
  };
}

/**
 * The order here is the order of the buttons, and the first one is the default of the box.
 */
const bootstrapFailureActions = [
  { button: 'Restart in Safe Mode', action: 'restart-safe-mode' },
  { button: 'Show Logs', action: 'show-logs' },
  { button: 'Download Qiv', action: 'download-qiv' },
  { button: 'Quit', action: 'quit' },
] as const;
type StartFailureAction = (typeof bootstrapFailureActions)[number];

/**
 * An error without a code, or with one not named here, gets the general text at the end.
 */
function explain(errno: string | undefined): { message: string; advice: string } {
  if (errno !== undefined && unwritable.has(errno)) {
    return {
      message: 'Qiv can’t write to its data folder.',
      advice:
        'Check that your account can write to the folder Qiv keeps its data in, then restart Qiv.',
    };
  }
  if (errno === 'ENOSPC') {
    return {
      message: 'Your disk is full.',
      advice: 'Free some space on the disk Qiv keeps its data on, then restart Qiv.',
    };
  }
  if (errno === 'ENOANSWER') {
    return {
      message: 'Qiv is running already, but it does not answer.',
      advice: 'End it, or restart your computer. Then start Qiv again.',
    };
  }
  if (errno === 'ENOTENDED') {
    return {
      message: 'Qiv is still ending.',
      advice: 'It may be waiting for your answer to a question. Start Qiv again once it has ended.',
    };
  }
  return {
    message: 'Qiv couldn’t start.',
    advice:
      'Restart in Safe Mode to start with fewer features, or download Qiv again if this keeps happening.',
  };
}

const unwritable: ReadonlySet<string> = new Set(['EACCES', 'EPERM', 'EROFS']);
