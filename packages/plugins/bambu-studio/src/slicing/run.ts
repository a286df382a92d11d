/*
 * Runs the slicer as a child process, keeps the end of its error output, and stops it on abort or
 * after a time limit. Both ways of stopping note a reason and kill the process, but the promise
 * settles later, when the child closes. The noted reason then decides between rejecting and giving
 * the exit code with the log.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { messageOf } from '@zorlen/core';
import { BambuStudioError } from '../errors.ts';

export interface RunOptions {
  readonly cwd: string;
  readonly signal: AbortSignal;
  /** Milliseconds */
  readonly sliceTimeout: number;
}

export interface BambuStudioRunResult {
  /** Absent when a signal ended the program. */
  readonly code?: number;
  /** The end of what it complained about. */
  readonly log: string;
}

const LOG_LENGTH = 2000;

/** Settles once the program has ended, so that its folder can be removed. */
export async function run(
  executable: string,
  args: readonly string[],
  { cwd, signal, sliceTimeout }: RunOptions,
): Promise<BambuStudioRunResult> {
  // A signal that was aborted earlier fires no further event, so the listener below would miss it.
  signal.throwIfAborted();
  const child = spawn(executable, args, {
    cwd,
    stdio: ['ignore', 'ignore', 'pipe'],
    windowsHide: true,
    detached: process.platform !== 'win32', // a group of its own: packages start the program by a script
  });
  let log = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    // Keeps the last 2000 characters, which bounds memory however much the program writes.
    log = (log + text).slice(-LOG_LENGTH);
  });

  let failure: Error | undefined;
  const stop = (reason: Error) => {
    // The first reason wins: an abort that follows a timeout doesn't replace it.
    failure ??= reason;
    killGroup(child);
  };
  const onAbort = () => stop(asError(signal.reason));
  const timeout = setTimeout(() => stop(timedOut(sliceTimeout)), sliceTimeout);
  signal.addEventListener('abort', onAbort, { once: true });
  try {
    return await new Promise((resolve, reject) => {
      child.once('error', (error) => {
        const message = `Bambu Studio could not start: ${messageOf(error)}`;
        failure ??= new BambuStudioError('BAMBU_STUDIO_SLICE_FAILED', message, { cause: error });
        // Without a pid nothing was started, so there is no process to wait for. With one, the
        // close event rejects.
        if (child.pid === undefined) reject(failure);
      });
      child.once('close', (code) => {
        if (failure) reject(failure);
        else resolve({ ...(code !== null && { code }), log });
      });
    });
  } finally {
    // A timer left running would keep Node alive and later call stop for a run that is over.
    clearTimeout(timeout);
    signal.removeEventListener('abort', onAbort);
  }
}

function killGroup(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    // A negative pid addresses the whole process group, which exists because the child was spawned
    // detached. Killing just the child could leave the slicer running behind its start script.
    if (process.platform === 'win32') child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch {
    // it has just ended
  }
}

function asError(reason: unknown): Error {
  return reason instanceof Error ? reason : new Error(String(reason));
}

function timedOut(milliseconds: number): BambuStudioError {
  return new BambuStudioError(
    'BAMBU_STUDIO_TIMEOUT',
    `Bambu Studio did not finish slicing within ${describeDuration(milliseconds)} and was stopped. Slice again; if it stops again, lower the model’s mesh resolution or close other busy apps first.`,
  );
}

function describeDuration(milliseconds: number): string {
  // 300 gives "0.3 seconds", 60,000 "a minute" and 90,000 "2 minutes", as 1.5 is rounded up.
  const minutes = milliseconds / 60_000;
  if (minutes < 1) return `${milliseconds / 1000} seconds`;
  return minutes === 1 ? 'a minute' : `${Math.round(minutes)} minutes`;
}
