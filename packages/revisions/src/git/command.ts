import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { pipeline } from 'node:stream/promises';
import { messageOf, onAbort } from '@zorlen/core';

export interface GitCommand {
  readonly gitExecutable: string;
  readonly cwd: string;
  readonly args: readonly string[];
  /** The whole environment. */
  readonly env?: NodeJS.ProcessEnv;
  /** Written to its standard input in order. */
  readonly input?: Iterable<string | Uint8Array>;
  /** Milliseconds that it may take. */
  readonly deadline?: number;
  /** Milliseconds that it may print nothing. When it is stopped, what it has started ends too. */
  readonly patience?: number;
  /** Asked then whether it has gone on all the same since the last time, for commands that work without a word. */
  readonly hasGoneOn?: () => Promise<boolean>;
  /** Bytes that it may print. */
  readonly maxBuffer?: number;
  readonly signal?: AbortSignal;
  /** Takes what it prints, piece by piece. The result then has none of it. */
  readonly onOutput?: (piece: Buffer) => void;
}

export interface GitResult {
  readonly exitCode: number;
  readonly stdout: Buffer;
  readonly stderr: Buffer;
}

/** The command was stopped. The reason says why, and names no arguments. */
export class CommandAbortedError extends Error {
  readonly reason: string;

  constructor(reason: string, options?: ErrorOptions) {
    super(`The command was stopped: ${reason}`, options);
    this.name = 'CommandAbortedError';
    this.reason = reason;
  }
}

/** The reason of a command that was stopped because it printed nothing any more. */
export const silence = 'it was silent for too long';

export interface ActivityTotals {
  readonly count: number;
  readonly totalMilliseconds: number;
  readonly longestMilliseconds: number;
}

const openWindows = new Set<{ -readonly [Field in keyof ActivityTotals]: number }>();

/** Measures the Git commands of the whole process. */
export const gitCommandActivity = {
  /** Counts each command that finishes until the window is closed. */
  open(): { readonly close: () => ActivityTotals } {
    const totals = { count: 0, totalMilliseconds: 0, longestMilliseconds: 0 };
    openWindows.add(totals);
    return {
      close() {
        openWindows.delete(totals);
        return totals;
      },
    };
  },
};

/** An exit status other than 0 is an answer like any other. */
export async function runGitCommand(command: GitCommand): Promise<GitResult> {
  const since = performance.now();
  try {
    return await run(command);
  } finally {
    const duration = performance.now() - since;
    for (const totals of openWindows) {
      totals.count += 1;
      totals.totalMilliseconds += duration;
      totals.longestMilliseconds = Math.max(totals.longestMilliseconds, duration);
    }
  }
}

async function run(command: GitCommand): Promise<GitResult> {
  const { gitExecutable, cwd, args, env, input = [], deadline, signal } = command;
  const { patience, hasGoneOn = async () => false } = command;
  // What Git starts to reach a remote can outlive it, and would hold its output open. In a group they end together.
  const detached = patience !== undefined && process.platform !== 'win32';
  const options = { cwd, env, windowsHide: true, detached };
  const child = spawn(gitExecutable, ['-C', cwd, ...args], options);
  let stopped: CommandAbortedError | undefined;
  const stop = (reason: string, cause?: unknown) => {
    stopped ??= new CommandAbortedError(reason, { cause });
    if (detached) endGroup(child);
    else child.kill(); // Git removes its locks before it ends
  };
  child.once('exit', () => {
    if (!stopped) return;
    child.stdout.destroy();
    child.stderr.destroy();
  });
  const forgetSignal = onAbort(signal, (reason) => stop(messageOf(reason), reason));
  const timer = deadline && setTimeout(() => stop('it took too long'), deadline);
  const outwait = async () => {
    if (await hasGoneOn()) hear();
    else if (child.exitCode === null) stop(silence);
  };
  const quiet = patience && setTimeout(() => void outwait(), patience);
  const hear = () => void (quiet && quiet.refresh());
  try {
    const stdout = collect(command, stop);
    const stderr: Buffer[] = [];
    child.stdout.on('data', command.onOutput ?? stdout.add);
    child.stderr.on('data', (piece: Buffer) => stderr.push(piece));
    child.stdout.on('data', hear);
    child.stderr.on('data', hear);
    // Git may end before it has read everything. Then its own words tell what was wrong.
    const written = pipeline(input, child.stdin).catch(() => undefined);
    const [exitCode] = (await once(child, 'close')) as [number | null];
    await written;
    if (stopped) throw stopped;
    if (exitCode === null) throw new CommandAbortedError('it was ended from outside');
    return { exitCode, stdout: stdout.bytes(), stderr: Buffer.concat(stderr) };
  } finally {
    clearTimeout(timer);
    clearTimeout(quiet);
    forgetSignal();
  }
}

function endGroup({ pid }: ChildProcess): void {
  if (pid === undefined) return; // it never started
  try {
    process.kill(-pid);
  } catch {
    // All of them have ended.
  }
}

function collect({ maxBuffer = Infinity }: GitCommand, stop: (reason: string) => void) {
  const pieces: Buffer[] = [];
  let size = 0;
  return {
    add: (piece: Buffer) => {
      size += piece.length;
      if (size > maxBuffer) stop('it printed too much');
      else pieces.push(piece);
    },
    bytes: () => Buffer.concat(pieces),
  };
}
