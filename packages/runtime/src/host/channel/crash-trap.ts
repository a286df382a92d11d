import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '@zorlen/core';
import { byeFlushTimeout } from '@zorlen/rpc';

/** What a host's client is connected to. */
export interface ServedChannel {
  dispose(reason: string): void;
  /** Settles when the channel has closed. */
  readonly closed?: Promise<void>;
  /** True when somebody who can go on answers for the error. */
  takeError?(error: unknown): boolean;
}

/** Lets the client hear why its host ends when an error escapes. The answer removes the trap. */
export function installWorkerCrashTrap(
  channel: ServedChannel,
  { exit = exitProcess }: { readonly exit?: (code: number) => void } = {},
): () => void {
  const onException = async (thrown: unknown): Promise<void> => {
    if (channel.takeError?.(thrown)) return;
    report('uncaught exception', thrown);
    sayGoodbye(channel, thrown);
    const flushed = wait(byeFlushTimeout);
    await Promise.race([channel.closed ?? flushed, flushed]);
    exit(1);
  };
  process.on('uncaughtException', onException);
  process.on('unhandledRejection', reportRejection);
  return () => {
    process.off('uncaughtException', onException);
    process.off('unhandledRejection', reportRejection);
  };
}

function sayGoodbye(channel: ServedChannel, error: unknown): void {
  try {
    channel.dispose(`worker-uncaught: ${messageOf(error)}`);
  } catch {
    // The process ends in any case.
  }
}

/** The host goes on after a rejection that nobody took: mostly nobody waits for such a result. */
function reportRejection(reason: unknown): void {
  report('unhandled rejection', reason);
}

/** Writes it to the log, where nobody else would. */
function report(what: string, thrown: unknown): void {
  const stack = thrown instanceof Error && thrown.stack ? `\n${thrown.stack}` : '';
  process.stderr.write(`[qiv-runtime] ${what}: ${messageOf(thrown)}${stack}\n`);
}

function exitProcess(code: number): void {
  process.exitCode = code;
  process.exit(code);
}
