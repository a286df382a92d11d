/*
 * Keeps the byte and file counts of one attempt and sends them to its subscribers as whole
 * snapshots. Each change updates the state first and then asks for a report; new files, completed
 * files and new phases are told at once, while bytes are told at most once per interval. A dropped
 * report loses nothing, because the next one is summed afresh from the same map.
 */
import { Topic } from '@zorlen/core';
import type { DependencyFile, PreparationPhase, PreparationProgress } from '../contract.ts';

const PROGRESS_MILLISECONDS = 100; // people see no more, and every report crosses three processes

/** How far an attempt has come, told to all who wait for it. */
export class AttemptProgress {
  readonly #attemptId: string;
  readonly #topic = new Topic<PreparationProgress>({ name: 'preparation' });
  /**
   * Keyed by the object and not by its name, so callers must pass the same file objects
   * throughout.
   */
  readonly #files = new Map<DependencyFile, { received: number; isComplete: boolean }>();
  #phase: PreparationPhase = 'verifying';
  #dependencyFile: string | undefined;
  #toldAt = 0;

  constructor(attemptId: string) {
    this.#attemptId = attemptId;
  }

  subscribe(listener: (progress: PreparationProgress) => void): () => void {
    return this.#topic.subscribe(listener);
  }

  expect(files: readonly DependencyFile[]): void {
    // A file expected again, as in a second round of a repair, starts from zero, while files
    // expected earlier stay in the totals.
    for (const file of files) this.#files.set(file, { received: 0, isComplete: false });
    this.#tell(true);
  }

  enter(phase: PreparationPhase, file?: DependencyFile): void {
    const isNew = phase !== this.#phase;
    this.#phase = phase;
    // Entering a phase without a file clears the name of the one before.
    this.#dependencyFile = file?.name;
    this.#tell(isNew);
  }

  receive(file: DependencyFile, count: number): void {
    const state = this.#files.get(file);
    // Bytes of a repeated download may be counted twice, so the sum stops at the file's length: 80
    // of 100 bytes plus 50 more gives 100.
    if (state) state.received = Math.min(state.received + count, file.byteLength);
    this.#tell(false);
  }

  /** The file is in hand and checked. */
  complete(file: DependencyFile): void {
    // Fills in the full length, so a file for which no bytes were reported still counts as whole.
    this.#files.set(file, { received: file.byteLength, isComplete: true });
    this.#tell(true);
  }

  #tell(isForced: boolean): void {
    const now = performance.now();
    if (!isForced && now - this.#toldAt < PROGRESS_MILLISECONDS) return;
    this.#toldAt = now;
    const states = [...this.#files.values()];
    this.#topic.emit({
      status: 'preparing',
      attemptId: this.#attemptId,
      phase: this.#phase,
      ...(this.#dependencyFile !== undefined && { dependencyFile: this.#dependencyFile }),
      completedDependencyFiles: states.filter(({ isComplete }) => isComplete).length,
      totalDependencyFiles: states.length,
      completedBytes: states.reduce((sum, { received }) => sum + received, 0),
      totalBytes: [...this.#files.keys()].reduce((sum, { byteLength }) => sum + byteLength, 0),
    });
  }
}
