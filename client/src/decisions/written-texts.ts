import { signal } from '@preact/signals';

const MAX_CHARACTERS = 1_000_000; // the browser keeps some millions in all, and others need them

/** What the person writes of the files of a conflict, before they choose it. It outlasts the window. */
export class WrittenTexts {
  /** The files that the person may have written on since they decided about them. */
  readonly reopened = signal<ReadonlySet<string>>(new Set());
  readonly #key: string;
  /** By the file and the draft that they began from, which changes when a branch moves on. */
  #texts = new Map<string, string>();

  constructor(projectRoot: string) {
    this.#key = `qiv.decisions:${projectRoot}`;
    try {
      this.#texts = new Map(JSON.parse(localStorage.getItem(this.#key) ?? '[]') as []);
      this.reopened.value = new Set([...this.#texts.keys()].map((key) => key.split('\n', 1)[0]!));
    } catch {
      // What can't be read was written by something else.
    }
  }

  read(file: string, draft: string): string | undefined {
    return this.#texts.get(`${file}\n${draft}`);
  }

  /** A file is named by its conflict, a space and its path. */
  write(file: string, draft: string, text: string): void {
    this.#texts.set(`${file}\n${draft}`, text);
    if (!this.reopened.value.has(file)) {
      this.reopened.value = new Set(this.reopened.value).add(file);
    }
    const [conflict = ''] = file.split(' ', 1); // the texts of earlier ones are in the history
    const kept = JSON.stringify([...this.#texts].filter(([key]) => key.startsWith(conflict)));
    try {
      if (kept.length > MAX_CHARACTERS) localStorage.removeItem(this.#key);
      else localStorage.setItem(this.#key, kept);
    } catch {
      // The browser has no room left. The texts last as long as the window.
    }
  }

  settle(file: string): void {
    this.reopened.value = new Set([...this.reopened.value].filter((one) => one !== file));
  }
}
