/*
 * Starts a staged command with its output on two pipes and without input, and holds the parts of a
 * start that a Linux terminal shares. The child is a shell that blocks on descriptor 3 until the
 * barrier is opened or abandoned. Standard output goes to a queue of its own, while the queue of
 * standard error is also given the announcement.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { ShellExit } from '../contract.ts';
import type { LaunchAnnouncement } from './announcement.ts';
import { queueStream } from './byte-queue.ts';
import type { StartedProgram } from './settle.ts';

export interface StagedLaunch {
  readonly commandId: string;
  readonly workingDirectory: string;
  readonly vector: readonly string[];
  /** The environment of the shells around the sandbox. */
  readonly environment: Readonly<Record<string, string>>;
  readonly announcement: LaunchAnnouncement;
}

export interface PipedProgram extends StartedProgram {
  readonly stdout: AsyncIterable<Uint8Array>;
  readonly stderr: AsyncIterable<Uint8Array>;
}

export function startPipes(staged: StagedLaunch): PipedProgram {
  const { vector, workingDirectory: cwd, environment: env, commandId, announcement } = staged;
  const [program = '', ...words] = vector;
  const stdio = ['ignore', 'pipe', 'pipe', 'pipe'] as const;
  // Detached, the child leads a process group that has its pid as the id, so `root` can name the
  // whole group when it is stopped.
  const child = spawn(program, words, { cwd, env, detached: true, stdio: [...stdio] });
  const outputs = [child.stdout, child.stderr] as [Readable, Readable];
  const queues = [
    queueStream(outputs[0], { commandId, stream: 'stdout' }),
    queueStream(outputs[1], { commandId, stream: 'stderr' }, announcement),
  ] as const;
  return {
    ...startBarrier(child.stdio[3] as Writable, announcement),
    root: child.pid ?? -1,
    ended: endOf(child),
    stdout: queues[0].iterable,
    stderr: queues[1].iterable,
    release() {
      for (const [index, queue] of queues.entries()) queue.finish(() => outputs[index]!.destroy());
    },
  };
}

/** The staged shell waits for a line on the pipe. */
export function startBarrier(
  pipe: Writable,
  announcement: LaunchAnnouncement,
): Pick<StartedProgram, 'open' | 'abandon'> {
  pipe.on('error', () => undefined); // the shell has ended
  return {
    // The shell needs a full line and doesn't look at what it says.
    open: () => void pipe.end('go\n'),
    abandon() {
      // Closing the pipe without a line makes the shell's `read` fail, so it exits with 125 before
      // it runs the command.
      pipe.destroy();
      announcement.abandon();
    },
  };
}

export function endOf(child: ChildProcess): Promise<ShellExit> {
  const { promise, resolve } = Promise.withResolvers<ShellExit>();
  child.once('error', () => resolve({})); // it was never started
  child.once('exit', (exitCode, signal) => {
    // Node gives either a code or a signal: `exit 3` yields { exitCode: 3 }, a kill yields {
    // signal: 'SIGKILL' }.
    resolve(signal === null ? { exitCode: exitCode ?? 0 } : { signal });
  });
  return promise;
}
