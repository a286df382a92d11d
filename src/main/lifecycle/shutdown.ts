import { randomUuid } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { QuiesceOutcome } from './quiesce-pages.ts';

export type QuitPurpose = 'quit' | 'restart' | 'update-install';

export interface ShutdownOptions {
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** Lets the pages save what they hold. */
  quiescePages(boundMilliseconds: number, attemptId: string): Promise<QuiesceOutcome>;
  endUtilities(): Promise<void>;
}

export interface Shutdown {
  /** From the first request on, unless the application stays after all. */
  readonly isQuitting: boolean;
  /** True once the process may end, false when it stays. Requests of one purpose share the answer. */
  prepareToQuit(purpose: QuitPurpose, reason: string): Promise<boolean>;
  /** Installs an update while the application is down; true only when that worked. */
  prepareToInstall(commit: () => Promise<void>): Promise<boolean>;
}

/** A page that takes longer to save is passed over. */
const QUIESCE_MILLISECONDS = 10_000;

export function createShutdown({ log, quiescePages, endUtilities }: ShutdownOptions): Shutdown {
  let shutdown: { readonly purpose: QuitPurpose; readonly result: Promise<boolean> } | undefined;
  let isComplete = false;
  let installBeforeExit: (() => Promise<void>) | undefined;

  return {
    get isQuitting() {
      return shutdown !== undefined;
    },
    prepareToQuit,
    async prepareToInstall(commit) {
      if (shutdown || installBeforeExit) return false;
      let isCommitted = false;
      installBeforeExit = async () => {
        await commit();
        isCommitted = true;
      };
      try {
        return (await prepareToQuit('update-install', 'update')) && isCommitted;
      } finally {
        installBeforeExit = undefined;
      }
    },
  };

  async function prepareToQuit(purpose: QuitPurpose, reason: string): Promise<boolean> {
    if (isComplete) return true;
    if (shutdown) return shutdown.purpose === purpose ? shutdown.result : false;
    log.log('info', 'main.quit-requested', { purpose, reason });
    const result = run();
    shutdown = { purpose, result };
    return result;
  }

  async function run(): Promise<boolean> {
    const pages = await quiescePages(QUIESCE_MILLISECONDS, randomUuid());
    log.log('info', 'main.pages-quiesced', { pages });
    try {
      await installBeforeExit?.();
    } catch (error) {
      log.log('error', 'main.install-failed', error);
      shutdown = undefined; // the application goes on as it is
      return false;
    }
    await endUtilities();
    isComplete = true;
    return true;
  }
}
