import type { Body } from '../body.ts';
import { GranulithError } from '../error.ts';
import type { WriteMesh } from '../mesh-buffer.ts';
import {
  disposed,
  type MeshingOptions,
  prepareMeshing,
  type RuntimeMemory,
  type VoxelMesher,
} from '../runtime.ts';
import type { MeshingFigures } from '../surface-nets.ts';
import { MeshJob } from './mesh-job.ts';
import type { ThreadAnswer, ThreadRequest } from './mesh-thread.ts';

/** A thread as the runtime needs it. */
export interface MeshThread {
  postMessage(message: unknown, transferList: readonly ArrayBuffer[]): void;
  onMessage(handler: (message: unknown) => void): void;
  /** Settles when the thread is over, with its failure if it has one. */
  readonly ended: Promise<Error | undefined>;
  terminate(): Promise<void>;
}

/** Runs a module in a thread of its own. */
export type StartMeshThread = (entry: URL) => MeshThread;

/** More parts than threads, since some are emptier than others. */
const PARTS_FOR_EACH_THREAD = 4;

interface Worker {
  readonly thread: MeshThread;
  heapBytes: number;
}

/** Meshes bodies as `VoxelRuntime` does, in several threads, which start with the first body. */
export class ThreadedVoxelRuntime implements VoxelMesher {
  readonly #startThread: StartMeshThread;
  readonly #threads: number;
  readonly #jobs = new Map<number, MeshJob>();
  #workers: readonly Worker[] = [];
  #lastJob = 0;
  #isDisposed = false;

  constructor(startThread: StartMeshThread, threads: number) {
    this.#startThread = startThread;
    this.#threads = threads;
  }

  get memory(): RuntimeMemory {
    const farBytes = this.#workers.reduce((sum, { heapBytes }) => sum + heapBytes, 0);
    return { heapBytes: 0, farBytes, totalBytes: farBytes };
  }

  /** An abort leaves the rest of the mesh; what the threads have begun, they end by themselves. */
  async mesh(
    body: Body,
    options: MeshingOptions,
    write: WriteMesh,
    signal?: AbortSignal,
  ): Promise<MeshingFigures> {
    if (this.#isDisposed) throw disposed();
    signal?.throwIfAborted();
    const { layout, adaptivity } = prepareMeshing(body, options);
    if (this.#workers.length === 0) this.#workers = this.#startWorkers();
    const id = ++this.#lastJob;
    const job = new MeshJob(layout, this.#threads * PARTS_FOR_EACH_THREAD, write);
    this.#jobs.set(id, job);
    const abort = () => job.fail(signal!.reason);
    signal?.addEventListener('abort', abort);
    try {
      for (const worker of this.#workers) {
        tell(worker, { type: 'body', job: id, layout, adaptivity });
        this.#giveWork(id, worker);
      }
      return await job.outcome;
    } finally {
      signal?.removeEventListener('abort', abort);
      this.#jobs.delete(id);
    }
  }

  #giveWork(job: number, worker: Worker): void {
    const layers = this.#jobs.get(job)?.nextLayers();
    if (layers) tell(worker, { type: 'layers', job, layers });
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    for (const job of this.#jobs.values()) job.fail(disposed());
    await this.#endWorkers();
  }

  #startWorkers(): readonly Worker[] {
    const entry = new URL('./mesh-thread.ts', import.meta.url);
    return Array.from({ length: this.#threads }, () => {
      const worker = { thread: this.#startThread(entry), heapBytes: 0 };
      worker.thread.onMessage((message) => {
        const answer = message as ThreadAnswer;
        if (answer.type === 'meshed') worker.heapBytes = answer.heapBytes;
        this.#giveWork(answer.job, worker);
        this.#jobs.get(answer.job)?.take(answer, worker);
      });
      void this.#replaceWhenEnded(worker);
      return worker;
    });
  }

  /** A thread ends early when it fails to start or lacks memory. The next body gets new ones. */
  async #replaceWhenEnded(worker: Worker): Promise<void> {
    const cause = await worker.thread.ended;
    if (!this.#workers.includes(worker)) return;
    const hasStarted = worker.heapBytes > 0;
    const error = new GranulithError(
      hasStarted ? 'GRANU_THREAD_LOST' : 'GRANU_WASM_INIT_FAILED',
      hasStarted
        ? `A thread of the voxel runtime ended: ${cause?.message ?? 'nobody knows why'}`
        : `Granulith's threads build could not be loaded: ${cause?.message ?? 'its thread ended'}`,
      { cause },
    );
    for (const job of this.#jobs.values()) job.fail(error);
    await this.#endWorkers();
  }

  async #endWorkers(): Promise<void> {
    const workers = this.#workers;
    this.#workers = [];
    await Promise.all(workers.map(({ thread }) => thread.terminate()));
  }
}

function tell({ thread }: Worker, request: ThreadRequest): void {
  thread.postMessage(request, []);
}
