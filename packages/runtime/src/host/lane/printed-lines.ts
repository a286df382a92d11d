import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';

const mostLines = 500; // nobody reads more of a build
const mostCharacters = 4000; // of a line

/**
 * What models print in one operation. They may run several times in it, for instance once for each file that they ask for,
 * and say the same again each time.
 */
export class PrintedLines {
  #lines: WorkerLogEntry[] = [];
  #count = 0;
  readonly #heard: string[] = [];

  /** The last lines of the present run. */
  get lines(): readonly WorkerLogEntry[] {
    return this.#lines.slice(-mostLines);
  }

  beginRun(): void {
    this.#lines = [];
    this.#count = 0;
  }

  /** Tells whether no earlier run has printed the line. */
  add(entry: WorkerLogEntry): boolean {
    const message = entry.message.slice(0, mostCharacters);
    const isHeard = this.#heard[this.#count] === message;
    if (this.#count < mostLines) this.#heard[this.#count] = message;
    this.#count += 1;
    this.#lines.push({ ...entry, message });
    if (this.#lines.length === 2 * mostLines) this.#lines.splice(0, mostLines);
    return !isHeard;
  }
}
