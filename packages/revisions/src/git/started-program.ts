import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { pipeline } from 'node:stream/promises';

type Piece = string | Uint8Array;

export interface Program<Input = Iterable<Piece>> {
  readonly file: string;
  readonly args: readonly string[];
  readonly cwd: string;
  /** The whole environment. */
  readonly env: NodeJS.ProcessEnv;
  /** Written to its standard input in order. */
  readonly input: Input;
  /** Has all that it starts end with it when it is stopped. */
  readonly inGroup?: boolean;
  /** It is stopped when this process exits. */
  readonly endsWithHost?: boolean;
}

export interface ProgramListener {
  readonly onOutput: (piece: Buffer) => void;
  readonly onError: (piece: Buffer) => void;
}

export interface StartedProgram {
  /** Its exit status once everything was read, or null when a signal ended it. Fails when it can't start. */
  readonly ended: Promise<number | null>;
  readonly pid?: number | undefined;
  readonly isRunning: () => boolean;
  readonly stop: () => void;
}

export function startProgram(
  program: Program<Iterable<Piece> | AsyncIterable<Piece>>,
  listener: ProgramListener,
): StartedProgram {
  const { file, args, cwd, env, input, inGroup = false, endsWithHost = false } = program;
  const child = spawn(file, args, { cwd, env, windowsHide: true, detached: inGroup });
  const closed = once(child, 'close') as Promise<[number | null]>; // fails when it can't start
  if (child.pid === undefined) {
    // It has no streams either where this process has too many files open.
    return { ended: closed.then(() => null), isRunning: () => false, stop: () => undefined };
  }
  let isStopped = false;
  if (endsWithHost) endingWithHost().add(child);
  child.once('exit', () => {
    readers?.delete(child);
    if (!isStopped) return;
    child.stdout.destroy(); // what it has started may hold them open
    child.stderr.destroy();
  });
  child.stdout.on('data', listener.onOutput);
  child.stderr.on('data', listener.onError);
  const finish = async () => {
    // Git may end before it has read everything. Then its own words tell what was wrong.
    const written = pipeline(input, child.stdin).catch(() => undefined);
    const [exitCode] = await closed;
    await written;
    return exitCode;
  };
  return {
    ended: finish(),
    pid: child.pid,
    isRunning: () => child.exitCode === null,
    stop() {
      isStopped = true;
      if (inGroup) endGroup(child.pid);
      else child.kill(); // Git removes its locks before it ends
    },
  };
}

let readers: Set<ChildProcess> | undefined;

function endingWithHost(): Set<ChildProcess> {
  if (readers) return readers;
  const running = (readers = new Set<ChildProcess>());
  process.on('exit', () => running.forEach((child) => child.kill()));
  return running;
}

function endGroup(pid: number | undefined): void {
  if (pid === undefined) return; // it never started
  try {
    process.kill(-pid);
  } catch {
    // All of them have ended.
  }
}
