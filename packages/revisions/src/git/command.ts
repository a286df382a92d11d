import { messageOf, onAbort } from '@zorlen/core';
import { LastWords } from './last-words.ts';
import { startProgram, type ProgramListener, type StartedProgram } from './started-program.ts';
import { readyStarter } from './starter.ts';

export interface GitCommand {
  readonly gitExecutable: string;
  readonly cwd: string;
  readonly args: readonly string[];
  /** The whole environment. */
  readonly env?: NodeJS.ProcessEnv;
  /** Written to its standard input in order. */
  readonly input?: Iterable<Piece> | AsyncIterable<Piece>;
  /** Milliseconds that it may take. */
  readonly deadline?: number;
  /** Milliseconds that it may print nothing. When it is stopped, what it has started ends too. */
  readonly patience?: number;
  /** Asked then whether it has gone on all the same since the last time, for commands that work without a word. */
  readonly hasGoneOn?: () => Promise<boolean>;
  /** It only reads, so nobody needs it once this process has ended. */
  readonly endsWithHost?: boolean;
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
  const { deadline, signal, patience, hasGoneOn = async () => false } = command;
  let stopped: CommandAbortedError | undefined;
  const stop = (reason: string, cause?: unknown) => {
    stopped ??= new CommandAbortedError(reason, { cause });
    started.stop();
  };
  const stdout = collect(command, stop);
  const stderr = new LastWords();
  const hear = () => void (quiet && quiet.refresh());
  const started = start(command, {
    onOutput(piece) {
      hear();
      (command.onOutput ?? stdout.add)(piece);
    },
    onError(piece) {
      hear();
      stderr.add(piece);
    },
  });
  const outwait = async () => {
    if (await hasGoneOn()) hear();
    else if (started.isRunning()) stop(silence);
  };
  const quiet = patience && setTimeout(() => void outwait(), patience);
  const timer = deadline && setTimeout(() => stop('it took too long'), deadline);
  const forgetSignal = onAbort(signal, (reason) => stop(messageOf(reason), reason));
  try {
    const exitCode = await started.ended;
    if (stopped) throw stopped;
    if (exitCode === null) throw new CommandAbortedError('it was ended from outside');
    return { exitCode, stdout: stdout.bytes(), stderr: stderr.bytes() };
  } finally {
    clearTimeout(timer);
    clearTimeout(quiet);
    forgetSignal();
  }
}

/** What another process starts is heard only at its end, so whoever listens meanwhile has it started here. */
function start(command: GitCommand, listener: ProgramListener): StartedProgram {
  const { gitExecutable, cwd, args, env = process.env, input = [], patience } = command;
  const { endsWithHost = false } = command;
  const program = { file: gitExecutable, args: ['-C', cwd, ...args], cwd, env, endsWithHost };
  const isHeard = command.onOutput || patience !== undefined || command.maxBuffer !== undefined;
  const known = Symbol.iterator in input ? input : undefined; // all others come bit by bit
  const starter = isHeard || !known ? undefined : readyStarter();
  if (starter && known) {
    const { taken, rest } = takeInput(known);
    if (!rest) return starter.start({ ...program, input: taken }, listener);
    return startProgram({ ...program, input: inOrder(taken, rest) }, listener);
  }
  // What Git starts to reach a remote can outlive it, and would hold its output open. In a group they end together.
  const inGroup = patience !== undefined && process.platform !== 'win32';
  return startProgram({ ...program, input, inGroup }, listener);
}

type Piece = string | Uint8Array;

const MAX_SENT_INPUT = 1024 * 1024; // bytes; to copy more to another process takes as long as a start

/** Takes the input as far as it may be sent to another process. The rest is what it has beyond that. */
function takeInput(input: Iterable<Piece>): { taken: Piece[]; rest?: Iterator<Piece> } {
  const rest = input[Symbol.iterator]();
  const taken: Piece[] = [];
  let size = 0;
  while (size <= MAX_SENT_INPUT) {
    const next = rest.next();
    if (next.done) return { taken };
    taken.push(next.value);
    size += next.value.length;
  }
  return { taken, rest };
}

function* inOrder(taken: readonly Piece[], rest: Iterator<Piece>): Generator<Piece> {
  yield* taken;
  for (let next = rest.next(); !next.done; next = rest.next()) yield next.value;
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
