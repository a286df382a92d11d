import { messageOf, randomUuid } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { ServicesBroker } from '../brokers/services/services.ts';
import type { QuiesceOutcome as PagesOutcome } from './quiesce-pages.ts';

export type QuitPurpose = 'quit' | 'restart' | 'update-install';

export interface ShutdownOptions {
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly services: Pick<
    ServicesBroker,
    'askStreaming' | 'askTerminalSessions' | 'askWorkingChats' | 'quiesce' | 'recover'
  >;
  /** Lets the pages save what they hold. */
  quiescePages(boundMilliseconds: number, attemptId: string): Promise<PagesOutcome>;
  /** Asks the person whether the application shall end although this would be lost. */
  confirmLoss(losses: readonly string[]): Promise<boolean>;
  /** Whether nobody is asked, because the system or a terminal ends the application. */
  isTerminated(): boolean;
  endUtilities(): Promise<void>;
  /** The application goes on, because the person wants it or an update failed. */
  onStay(): void;
}

export interface Shutdown {
  /** Whether the application is about to end: from the first request on, unless it stays after all. */
  readonly isQuitting: boolean;
  /** Returns true once the process may end, false when it stays. Requests of one purpose share the answer. */
  prepareToQuit(purpose: QuitPurpose, reason: string): Promise<boolean>;
  /** Installs an update while the application is down; true only when that worked. */
  prepareToInstall(commit: () => Promise<void>): Promise<boolean>;
}

const ASK_MILLISECONDS = 10_000; // a host that has just started answers late on a busy machine

/** What isn't saved by then, the person decides. */
const QUIESCE_MILLISECONDS = 10_000;

/** Where nobody can decide, a busy machine gets longer. Systems wait a minute or so before they kill. */
const TERMINATED_QUIESCE_MILLISECONDS = 30_000;

const lossesInPages: Partial<Record<PagesOutcome, string>> = {
  forced: 'Some of your work isn’t saved.',
  timeout: 'The window did not say whether your last changes are saved.',
};

export function createShutdown(options: ShutdownOptions): Shutdown {
  const { log, services, quiescePages, confirmLoss, isTerminated, endUtilities, onStay } = options;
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

  /** Returns false when something would be lost that the person wants to keep. */
  async function saveWork(attemptId: string): Promise<boolean> {
    const { losses, endsAgents } = await workInHand(attemptId);
    if (!(await isAccepted(losses))) return false;
    const pages = await quiescePages(savingTime(), attemptId);
    log.log('info', 'main.pages-quiesced', { pages });
    const loss = lossesInPages[pages];
    if (loss && !(await isAccepted([loss]))) return false;
    const outcome = await services.quiesce(savingTime(), attemptId);
    log.log('info', 'main.services-quiesced', outcome);
    if (outcome.status === 'streaming-unknown') return saveWork(attemptId); // another host, other work
    if (outcome.status === 'failed') return isAccepted(outcome.messages);
    // An agent may not end when it is told, and the person has given it up. The next start saves its files.
    const isDecided = outcome.status !== 'timeout' || endsAgents;
    return isDecided || isAccepted(['Projects are still being saved.']);
  }

  function savingTime(): number {
    return isTerminated() ? TERMINATED_QUIESCE_MILLISECONDS : QUIESCE_MILLISECONDS;
  }

  async function workInHand(attemptId: string) {
    const [machines, sessions, chats] = await Promise.allSettled([
      services.askStreaming(ASK_MILLISECONDS, attemptId),
      services.askTerminalSessions(ASK_MILLISECONDS, attemptId),
      services.askWorkingChats(ASK_MILLISECONDS),
    ]);
    const losses =
      machines.status === 'fulfilled'
        ? machines.value.map(({ name }) => `“${name}” is being sent a program.`)
        : [messageOf(machines.reason)];
    if (sessions.status === 'rejected') losses.push(messageOf(sessions.reason));
    else if (sessions.value > 0) losses.push('A program is still running in a terminal.');
    if (chats.status === 'rejected') losses.push(messageOf(chats.reason));
    else {
      const places = chats.value.map((title) =>
        title ? `in the chat “${title}”` : 'in a new chat',
      );
      losses.push(...places.map((place) => `An agent is still at work ${place}.`));
    }
    return { losses, endsAgents: chats.status === 'fulfilled' && chats.value.length > 0 };
  }

  async function isAccepted(losses: readonly string[]): Promise<boolean> {
    return losses.length === 0 || isTerminated() || confirmLoss(losses);
  }

  /** Returns false when the application stays as it is. */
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
