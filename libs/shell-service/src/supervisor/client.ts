import { fork, type ChildProcess } from 'node:child_process';
import { rmSync } from 'node:fs';
import { ownFolder } from './own-folder.ts';
import type { ShellSupervisorJob, SupervisorAnswer, SupervisorRequest } from './protocol.ts';

/** A process that serves one launch. */
export interface LaunchSupervisor {
  readonly pid: number;
  readonly hasEnded: boolean;
  /** Holds the socket of the network proxy. */
  readonly runtimeFolder: string;
  warmUp(job: Pick<ShellSupervisorJob, 'profile' | 'guard'>): void;
  prepare(job: ShellSupervisorJob): Promise<SupervisorAnswer>;
  /** Tells which program to end if this process ends first. */
  own(root: number): void;
  /** Everything of the launch has ended. */
  close(): void;
  /** Something of it may still run: the supervisor goes on ending it by itself. */
  abandon(): void;
}

export function forkSupervisor(script: string): LaunchSupervisor {
  const runtimeFolder = ownFolder();
  const child = fork(script, [], {
    cwd: runtimeFolder, // the runtime protects files around its working folder, by making them
    env: { ...process.env, TMPDIR: runtimeFolder },
    execArgv: [],
    detached: true, // Ctrl+C in the terminal that started Qiv is not meant for it
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  child.unref();
  child.channel?.unref();
  child.on('error', () => undefined); // a missing process id tells the same
  child.once('exit', () => rmSync(runtimeFolder, { recursive: true, force: true }));
  const tell = (request: SupervisorRequest) => {
    if (child.connected) child.send(request, () => undefined); // it may end at any moment
  };
  return {
    pid: child.pid ?? -1,
    get hasEnded() {
      return !child.connected;
    },
    runtimeFolder,
    warmUp: (job) => tell({ type: 'warm-up', job }),
    prepare(job) {
      const answer = answerOf(child);
      tell({ type: 'prepare', job });
      return answer;
    },
    own: (root) => tell({ type: 'own', root }),
    close: () => tell({ type: 'close' }),
    abandon() {
      if (child.connected) child.disconnect();
    },
  };
}

function answerOf(child: ChildProcess): Promise<SupervisorAnswer> {
  const { promise, resolve } = Promise.withResolvers<SupervisorAnswer>();
  const fail = () => {
    resolve({ status: 'unavailable', message: 'the process that prepares it has ended.' });
  };
  child.once('message', (answer) => resolve(answer as SupervisorAnswer));
  child.once('error', fail);
  child.once('exit', fail);
  child.channel?.ref();
  if (child.exitCode !== null || child.signalCode !== null || !child.connected) fail();
  return promise.finally(() => {
    child.off('error', fail);
    child.off('exit', fail);
    child.channel?.unref();
  });
}
