import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';

const mostLines = 500; // nobody reads more of a build
const mostCharacters = 4000; // of a line
const mostCharactersOfEnd = 8000; // an agent pays for them with each further call of its model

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

  /** The end of what the present run has printed. Nothing if it was silent. */
  get end(): string | undefined {
    const { lines } = this;
    let characters = 0;
    const first = lines.findLastIndex(({ message }) => {
      characters += message.length + 1;
      return characters > mostCharactersOfEnd;
    });
    const last = lines.slice(first + 1).map(({ message }) => message);
    if (last.length === 0) return undefined;
    const omitted = this.#count - last.length; // there were more if the result of an earlier run is told again
    if (omitted > 0) last.unshift(`[At least ${omitted} earlier lines are left out.]`);
    return last.join('\n');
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
