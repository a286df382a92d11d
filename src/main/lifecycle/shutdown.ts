import { messageOf, randomUuid } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { ServicesBroker } from '../brokers/services/services.ts';
import type { QuiesceOutcome } from './quiesce-pages.ts';

export type QuitPurpose = 'quit' | 'restart' | 'update-install';

export interface ShutdownOptions {
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly services: Pick<
    ServicesBroker,
    'askStreaming' | 'askTerminalSessions' | 'quiesce' | 'recover'
  >;
  /** Lets the pages save what they hold. */
  quiescePages(boundMilliseconds: number, attemptId: string): Promise<QuiesceOutcome>;
  /** Asks the person whether the application shall end although this would be lost. */
  confirmLoss(losses: readonly string[]): Promise<boolean>;
  endUtilities(): Promise<void>;
  /** The application goes on, because the person wants it or an update failed. */
  onStay(): void;
}

export interface Shutdown {
  /** From the first request on, unless the application stays after all. */
  readonly isQuitting: boolean;
  /** True once the process may end, false when it stays. Requests of one purpose share the answer. */
  prepareToQuit(purpose: QuitPurpose, reason: string): Promise<boolean>;
  /** Installs an update while the application is down; true only when that worked. */
  prepareToInstall(commit: () => Promise<void>): Promise<boolean>;
}

const ASK_MILLISECONDS = 3000; // nobody wants to wait for a question

/** A page that takes longer to save is passed over. What projects still do then, the person decides. */
const QUIESCE_MILLISECONDS = 10_000;

export function createShutdown(options: ShutdownOptions): Shutdown {
  const { log, services, quiescePages, confirmLoss, endUtilities, onStay } = options;
  let shutdown: { readonly purpose: QuitPurpose; readonly result: Promise<boolean> } | undefined;
  let latestAttempt = '';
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
    const attemptId = randomUuid();
    latestAttempt = attemptId;
    if (!((await saveWork(attemptId)) && (await install()))) {
      shutdown = undefined;
      void serveAgain(attemptId);
      onStay();
      return false;
    }
    await endUtilities();
    isComplete = true;
    return true;
  }

  /** False when something would be lost that the person wants to keep. */
  async function saveWork(attemptId: string): Promise<boolean> {
    if (!(await isAccepted(await workInHand(attemptId)))) return false;
    const pages = await quiescePages(QUIESCE_MILLISECONDS, attemptId);
    log.log('info', 'main.pages-quiesced', { pages });
    const outcome = await services.quiesce(QUIESCE_MILLISECONDS, attemptId);
    log.log('info', 'main.services-quiesced', outcome);
    if (outcome.status === 'streaming-unknown') return saveWork(attemptId); // another host, other work
    if (outcome.status === 'failed') return isAccepted(outcome.messages);
    return outcome.status !== 'timeout' || isAccepted(['Projects are still being saved.']);
  }

  async function workInHand(attemptId: string): Promise<string[]> {
    const [machines, sessions] = await Promise.allSettled([
      services.askStreaming(ASK_MILLISECONDS, attemptId),
      services.askTerminalSessions(ASK_MILLISECONDS, attemptId),
    ]);
    const work =
      machines.status === 'fulfilled'
        ? machines.value.map(({ name }) => `“${name}” is being sent a program.`)
        : [messageOf(machines.reason)];
    if (sessions.status === 'rejected') work.push(messageOf(sessions.reason));
    else if (sessions.value > 0) work.push('A terminal is still open.');
    return work;
  }

  async function isAccepted(losses: readonly string[]): Promise<boolean> {
    return losses.length === 0 || confirmLoss(losses);
  }

  /** False leaves the application as it is. */
  async function install(): Promise<boolean> {
    try {
      await installBeforeExit?.();
      return true;
    } catch (error) {
      log.log('error', 'main.install-failed', error);
      return false;
    }
  }

  /** Projects may take long to settle, and until then nobody is served. The next attempt to quit takes over. */
  async function serveAgain(attemptId: string): Promise<void> {
    try {
      await services.recover(attemptId, QUIESCE_MILLISECONDS);
    } catch (error) {
      log.log('warn', 'main.recover-failed', error);
      if (latestAttempt === attemptId) await serveAgain(attemptId);
    }
  }
}
