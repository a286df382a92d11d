// To start a program, Linux copies the page tables of the process that starts it, and the thread stands still meanwhile. A
// merge starts Git 20 times. So a small process starts it for large ones: with 400 MB in memory, 20 commands one after the
// other took 0.3 s instead of 0.8 s on a busy machine, and 8 at once 0.1 s instead of 0.3 s.

import { fork, type ChildProcess } from 'node:child_process';
import type { Program, ProgramListener, StartedProgram } from './started-program.ts';

export type StarterRequest =
  | { readonly type: 'run'; readonly id: number; readonly program: Program }
  | { readonly type: 'stop'; readonly id: number };

export type StarterAnswer =
  | { readonly type: 'ready' }
  | { readonly type: 'started'; readonly id: number; readonly pid: number }
  | {
      readonly type: 'ended';
      readonly id: number;
      readonly exitCode: number | null;
      readonly stdout: Buffer;
      readonly stderr: Buffer;
    }
  | {
      readonly type: 'failed';
      readonly id: number;
      readonly message: string;
      /** The fields of the error, such as its code. */
      readonly details: object;
    };

const LARGE_PROCESS = 100 * 1024 * 1024; // bytes in memory; smaller ones start programs as quickly themselves

let current: Starter | undefined;

/** The process that starts programs for this one. Returns nothing where this one had better do it, or until it is ready. */
export function readyStarter(): Starter | undefined {
  if (process.platform !== 'linux' || process.memoryUsage.rss() < LARGE_PROCESS) return undefined;
  if (!current || current.hasEnded()) current = openStarter();
  return current.isReady() ? current : undefined;
}

export type Starter = ReturnType<typeof openStarter>;

interface Waiting {
  readonly listener: ProgramListener;
  readonly ended: PromiseWithResolvers<number | null>;
  pid?: number;
}

/** It ends with this process, and keeps it alive only while a program runs. */
export function openStarter() {
  const child = forkSmallProcess();
  const waiting = new Map<number, Waiting>();
  const ready = Promise.withResolvers<void>();
  let state: 'starting' | 'ready' | 'ended' = 'starting';
  let lastId = 0;

  const send = (request: StarterRequest) => void child.send(request, () => undefined);
  const settle = (id: number) => {
    waiting.delete(id);
    if (waiting.size === 0) child.channel?.unref();
  };
  const hear = (answer: StarterAnswer) => {
    if (answer.type === 'ready') {
      state = 'ready';
      ready.resolve();
      return;
    }
    const program = waiting.get(answer.id);
    if (!program) return;
    if (answer.type === 'started') {
      program.pid = answer.pid;
      return;
    }
    settle(answer.id);
    if (answer.type === 'failed') {
      program.ended.reject(Object.assign(new Error(answer.message), answer.details));
      return;
    }
    if (answer.stdout.length > 0) program.listener.onOutput(answer.stdout);
    if (answer.stderr.length > 0) program.listener.onError(answer.stderr);
    program.ended.resolve(answer.exitCode);
  };
  const end = () => {
    if (state === 'ready') state = 'ended'; // one that never got ready would fail again
    ready.resolve();
    for (const { pid, ended } of waiting.values()) {
      if (pid !== undefined) stopProcess(pid); // it must not go on beside what is done next
      ended.resolve(null);
    }
    waiting.clear();
  };
  child.on('message', hear);
  child.on('disconnect', end); // comes after all answers
  child.on('error', end);
  child.unref();
  child.channel?.unref();

  return {
    /** Settles once it takes programs, or has failed to start. */
    ready: ready.promise,
    isReady: () => state === 'ready' && child.connected,
    hasEnded: () => state === 'ended',

    /** The listener gets the output in one piece, when the program has ended. */
    start(program: Program, listener: ProgramListener): StartedProgram {
      lastId += 1;
      const id = lastId;
      const ended = Promise.withResolvers<number | null>();
      waiting.set(id, { listener, ended });
      child.channel?.ref();
      // An environment such as that of the process is no plain record, and can't be sent.
      const { env, input } = program;
      send({ type: 'run', id, program: { ...program, env: { ...env }, input: [...input] } });
      return {
        ended: ended.promise,
        isRunning: () => waiting.has(id),
        stop: () => send({ type: 'stop', id }),
      };
    },
  };
}

function forkSmallProcess(): ChildProcess {
  const { NODE_OPTIONS: _, QIV_COMPILE_CACHE_DIR: cache, ...env } = process.env;
  return fork(new URL('starter-process.ts', import.meta.url), {
    cwd: '/', // so that it holds no folder
    execArgv: ['--max-semi-space-size=1'], // or what is left of thousands of starts would make it large itself
    serialization: 'advanced', // sends bytes as they are
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    env: { ...env, ...(cache && { NODE_COMPILE_CACHE: cache }) },
  });
}

function stopProcess(pid: number): void {
  try {
    process.kill(pid);
  } catch {
    // It has ended too.
  }
}
