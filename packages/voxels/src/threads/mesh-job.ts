/*
 * Cuts a body's layers into parts, hands them out one at a time, and passes the finished meshes to
 * the joiner strictly from the bottom up. Answers may come in any order: each is counted, kept
 * under its lowest layer, and joined once those below it are. One promise carries the outcome,
 * fulfilled when the joined layers reach the top and rejected by the first failure.
 */
import { GranulithError } from '../error.ts';
import type { WriteMesh } from '../mesh-buffer.ts';
import { checkBlocks, type Layers, type Layout } from '../surface-blocks.ts';
import type { MeshingFigures } from '../surface-nets.ts';
import { createLayerJoiner } from './join-layers.ts';
import type { ThreadAnswer } from './mesh-thread.ts';

/** A mesh that threads make together: hands out its layers, and joins what comes back. */
export class MeshJob {
  readonly #layout: Layout;
  readonly #waiting: Layers[];
  readonly #join: ReturnType<typeof createLayerJoiner>;
  /** Meshes that wait for those below them, by their lowest layer. */
  readonly #early = new Map<number, ThreadAnswer & { type: 'meshed' }>();
  /** The most that each thread has needed. */
  readonly #neededBytes = new Map<unknown, number>();
  readonly #outcome = Promise.withResolvers<MeshingFigures>();
  #activeVoxels = 0;
  #blocks = 0;
  #joined = 0;

  constructor(layout: Layout, mostParts: number, write: WriteMesh) {
    this.#layout = layout;
    this.#waiting = partsOf(layout.counts[2], mostParts);
    this.#join = createLayerJoiner(layout.counts[0] * layout.counts[1], write);
    // A body without layers gets no answers, so the promise has to be settled here.
    this.#endIfJoined();
  }

  get outcome(): Promise<MeshingFigures> {
    return this.#outcome.promise;
  }

  nextLayers(): Layers | undefined {
    return this.#waiting.shift();
  }

  fail(reason: unknown): void {
    // Threads that still answer then find no more work in this job.
    this.#waiting.length = 0;
    this.#outcome.reject(reason);
  }

  take(answer: ThreadAnswer, thread: unknown): void {
    try {
      if (answer.type === 'failed') throw errorOf(answer);
      this.#count(answer, thread);
      this.#early.set(answer.layers.from, answer);
      // With parts 0–3, 3–6 and 6–9, an answer for 3 that comes first waits; the one for 0 then
      // joins both, and `#joined` stands at 6.
      for (let next = this.#early.get(this.#joined); next; next = this.#early.get(this.#joined)) {
        this.#early.delete(this.#joined);
        this.#joined = next.layers.to;
        this.#join(next.chunks, next.meshed.seams);
      }
      this.#endIfJoined();
    } catch (error) {
      this.fail(error);
    }
  }

  #count({ meshed }: ThreadAnswer & { type: 'meshed' }, thread: unknown): void {
    this.#activeVoxels += meshed.activeVoxels;
    this.#blocks += meshed.blocks;
    checkBlocks(this.#blocks, this.#layout.voxelSize);
    // A thread does its parts one after the other, so only its largest need counts; the needs of
    // different threads are added up at the end.
    const before = this.#neededBytes.get(thread) ?? 0;
    this.#neededBytes.set(thread, Math.max(before, meshed.memoryBytes));
  }

  #endIfJoined(): void {
    if (this.#joined < this.#layout.counts[2]) return;
    const memoryBytes = [...this.#neededBytes.values()].reduce((sum, bytes) => sum + bytes, 0);
    this.#outcome.resolve({ activeVoxels: this.#activeVoxels, memoryBytes });
  }
}

/**
 * Rounding down at both ends leaves no gap: 10 layers in 4 parts give 0–2, 2–5, 5–7 and 7–10.
 */
function partsOf(layers: number, most: number): Layers[] {
  const parts = Math.min(layers, most);
  return Array.from({ length: parts }, (_, part) => ({
    from: Math.floor((part * layers) / parts),
    to: Math.floor(((part + 1) * layers) / parts),
  }));
}

function errorOf({ code, message }: ThreadAnswer & { type: 'failed' }): Error {
  return code ? new GranulithError(code, message) : new Error(message);
}
