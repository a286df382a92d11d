import { signal } from '@preact/signals';
import type { RuntimeClientEvents } from '@zorlen/runtime/client';

type LogEntry = RuntimeClientEvents['log'][0][number];

export interface OutputLine {
  readonly level: LogEntry['level'];
  readonly text: string;
}

const MAX_LINES = 500; // a loop may print thousands, and nobody reads them
const MAX_CHARACTERS = 2000; // of a line

/** What the latest build of a model has printed, and what its kernel told. */
export class Output {
  readonly lines = signal<readonly OutputLine[]>([]);
  #isOfBuildBefore = false;
  /** What the kernel has told of the running build. If that fails, the model's problems say the same. */
  #told: LogEntry[] = [];

  /** What was printed before stays until the build prints something itself, or ends. */
  beginBuild(): void {
    this.#isOfBuildBefore = true;
    this.#told = [];
  }

  endBuild({ hasFailed }: { readonly hasFailed: boolean }): void {
    if (!hasFailed) this.#show(this.#told);
    this.#told = [];
    if (this.#isOfBuildBefore) this.lines.value = [];
    this.#isOfBuildBefore = false;
  }

  add(entries: readonly LogEntry[]): void {
    this.#show(entries.filter(isPrinted));
    this.#told.push(...entries.filter((entry) => !isPrinted(entry) && isWarning(entry)));
  }

  #show(entries: readonly LogEntry[]): void {
    if (entries.length === 0) return;
    const added = entries.map(({ level, message }) => ({
      level,
      text: message.length > MAX_CHARACTERS ? `${message.slice(0, MAX_CHARACTERS)} …` : message,
    }));
    const before = this.#isOfBuildBefore ? [] : this.lines.value;
    this.#isOfBuildBefore = false;
    this.lines.value = [...before, ...added].slice(-MAX_LINES);
  }
}

function isPrinted({ origin }: LogEntry): boolean {
  return origin.component === 'console';
}

/** The rest of what kernels tell are the steps of their daily work. */
function isWarning({ level }: LogEntry): boolean {
  return level === 'warn' || level === 'error';
}
