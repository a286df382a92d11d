import type { MessagePort } from 'node:worker_threads';
import { computeStoreWorkspace, connectSqliteComputeStoreWorker } from '@zorlen/compute-store';
import type { ComputeStoreConnection } from '@zorlen/compute-store';
import { waitAtMost } from '@zorlen/core';
import type { Shell, ShellPort } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { startThread } from '@zorlen/filesystem/start-thread';

export interface ComputeStoresOptions {
  readonly shell: Pick<Shell, 'createChannel' | 'inviteWorker'>;
  readonly workerEntry: URL;
  /** Where the computed results of all projects are kept. */
  readonly directory: string;
  /** Gives a port that tells whether the program's files are still those of the start. Else nothing is stored. */
  readonly watchProgram?: () => MessagePort;
  readonly log: Pick<DiagnosticsLog, 'log'>;
}

export interface ComputeHold {
  readonly connection: ComputeStoreConnection<ShellPort>;
  /** A release counts once, however often it is called. */
  release(): void;
}

/** The thread that owns the databases. It is ended by closing its port. */
interface StoreThread {
  readonly port: ShellPort;
  readonly ended: Promise<unknown>;
}

interface HeldConnection {
  readonly connection: ComputeStoreConnection<ShellPort>;
  holders: number;
}

/** What is being written is written in that time. A change that isn't complete is undone at the next start. */
const MAX_END_MILLISECONDS = 3000;

/** Connects kernel hosts with the stored results of their projects, over one connection for each project. */
export class ComputeStores {
  readonly #options: ComputeStoresOptions;
  readonly #connections = new Map<string, HeldConnection>(); // by workspace of the store
  #thread: StoreThread | undefined;

  constructor(options: ComputeStoresOptions) {
    this.#options = options;
  }

  holdComputeConnection(computeProjectRoot: string): ComputeHold {
    const workspace = computeStoreWorkspace(computeProjectRoot);
    const held = this.#connections.getOrInsertComputed(workspace, () => this.#connect(workspace));
    held.holders += 1;
    let isReleased = false;
    return {
      connection: held.connection,
      release: () => {
        if (isReleased) return;
        isReleased = true;
        held.holders -= 1;
        if (held.holders > 0 || this.#connections.get(workspace) !== held) return;
        this.#connections.delete(workspace);
        held.connection.dispose();
      },
    };
  }

  /** Settles when what is being stored is on the disk. */
  async close(): Promise<void> {
    const thread = this.#thread;
    if (!thread) return;
    this.#forget(thread);
    thread.port.close();
    await waitAtMost(MAX_END_MILLISECONDS, thread.ended);
  }

  #connect(workspace: string): HeldConnection {
    const { shell } = this.#options;
    this.#thread ??= this.#start();
    const connection = connectSqliteComputeStoreWorker({
      worker: this.#thread.port,
      createChannel: () => shell.createChannel(),
      workspace,
    });
    return { connection, holders: 0 };
  }

  #start(): StoreThread {
    const { shell, workerEntry, directory, watchProgram, log } = this.#options;
    const { port, workerData, dismiss } = shell.inviteWorker();
    const argv = watchProgram ? [directory, 'watched'] : [directory];
    const worker = startThread(workerEntry, { workerData, argv, execArgv: [] });
    const program = watchProgram?.();
    if (program) worker.postMessage(program, [program]);
    worker.on('error', (error) => log.log('error', 'compute.worker', error));
    const ended = new Promise((resolve) => void worker.once('exit', resolve)).then(dismiss);
    const thread = { port, ended };
    void ended.then(() => this.#forget(thread));
    return thread;
  }

  /** The next hold starts another thread. Hosts that used this one lose their ports, and compute anew. */
  #forget(thread: StoreThread): void {
    if (this.#thread !== thread) return;
    this.#thread = undefined;
    for (const { connection } of this.#connections.values()) connection.dispose();
    this.#connections.clear();
  }
}
