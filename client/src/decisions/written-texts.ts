import { signal } from '@preact/signals';
import { mergeText } from '@zorlen/revisions/merge';

const MAX_CHARACTERS = 1_000_000; // the browser keeps some millions in all, and others need them

interface Written {
  /** What it was written from. */
  readonly draft: string;
  readonly text: string;
}

/**
 * What the person writes of the files of a conflict, before they choose it. It outlasts the window. A file is named by its
 * conflict, a space and its path.
 */
export class WrittenTexts {
  /** The files that the person may have written on since they decided about them. */
  readonly reopened = signal<ReadonlySet<string>>(new Set());
  readonly #key: string;
  #texts = new Map<string, Written>();

  constructor(projectRoot: string) {
    this.#key = `qiv.decisions:${projectRoot}`;
    try {
      this.#texts = new Map(JSON.parse(localStorage.getItem(this.#key) ?? '[]') as []);
      this.reopened.value = new Set(this.#texts.keys());
    } catch {
      // What can't be read was written by something else.
    }
  }

  /** The draft is another one once the file changes in its branch. What was written counts where that changed the same. */
  read(file: string, draft: string): string | undefined {
    const written = this.#texts.get(file);
    if (!written || written.draft === draft) return written?.text;
    const sides = { base: written.draft, ours: written.text, theirs: draft };
    const merge = mergeText(sides, 'ours');
    return merge.status === 'merged' ? merge.text : written.text; // which is too long to be compared
  }

  write(file: string, draft: string, text: string): void {
    this.#texts.set(file, { draft, text });
    if (!this.reopened.value.has(file)) {
      this.reopened.value = new Set(this.reopened.value).add(file);
    }
    const [conflict = ''] = file.split(' ', 1); // the texts of earlier ones are in the history
    const kept = JSON.stringify([...this.#texts].filter(([name]) => name.startsWith(conflict)));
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
