import { signal } from '@preact/signals';
import type { RuntimeClientEvents } from '@zorlen/runtime/client';

export interface OutputLine {
  readonly level: RuntimeClientEvents['log'][0][number]['level'];
  readonly text: string;
}

const MAX_LINES = 500; // a loop may print thousands, and nobody reads them
const MAX_CHARACTERS = 2000; // of a line

/** What the latest build of a model has printed, and what its kernel told. */
export class Output {
  readonly lines = signal<readonly OutputLine[]>([]);
  #isOfBuildBefore = false;

  /** What was printed before stays until the build prints something itself, or ends. */
  beginBuild(): void {
    this.#isOfBuildBefore = true;
  }

  endBuild(): void {
    if (this.#isOfBuildBefore) this.lines.value = [];
    this.#isOfBuildBefore = false;
  }

  add(entries: RuntimeClientEvents['log'][0]): void {
    const added = entries.filter(isForPeople).map(({ level, message }) => ({
      level,
      text: message.length > MAX_CHARACTERS ? `${message.slice(0, MAX_CHARACTERS)} …` : message,
    }));
    if (added.length === 0) return;
    const before = this.#isOfBuildBefore ? [] : this.lines.value;
    this.#isOfBuildBefore = false;
    this.lines.value = [...before, ...added].slice(-MAX_LINES);
  }
}

/** What the model prints, and of what kernels tell not the steps of their daily work. */
function isForPeople({ level, origin }: RuntimeClientEvents['log'][0][number]): boolean {
  return origin.component === 'console' || level === 'warn' || level === 'error';
}
