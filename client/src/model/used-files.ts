import type { Unsubscribe } from '@zorlen/core';
import type { Project } from '../project/project.ts';

/** Installed packages, and values that the page itself has saved. */
const notEdited = /^(node_modules|\.qiv)\//;

/** Tells when a file that a model was made from is saved. The model's host hears of it too, unless it is stuck. */
export class UsedFiles {
  readonly #project: Project;
  readonly #onSave: (path: string, hash: string) => void;
  readonly #followed = new Map<string, Unsubscribe>();

  constructor(project: Project, onSave: (path: string, hash: string) => void) {
    this.#project = project;
    this.#onSave = onSave;
  }

  /** Takes the place of the files before them. */
  follow(paths: readonly string[]): void {
    const sources = new Set(paths.filter((path) => !notEdited.test(path)));
    for (const [path, leave] of this.#followed) {
      if (sources.has(path)) continue;
      this.#followed.delete(path);
      leave();
    }
    for (const path of sources) {
      if (!this.#followed.has(path)) this.#followed.set(path, this.#follow(path));
    }
  }

  #follow(path: string): Unsubscribe {
    let before: string | undefined;
    return this.#project.follow(path, async () => {
      const hash = await this.#hashOf(path);
      if (hash === undefined) return;
      if (before !== undefined && before !== hash) this.#onSave(path, hash);
      before = hash;
    });
  }

  /** Returns undefined while the file is away or can't be read: there is nothing to build then. */
  async #hashOf(path: string): Promise<string | undefined> {
    try {
      const files = await this.#project.files;
      const { [path]: hash } = await files.hashFiles([path]);
      return hash === 'missing' ? undefined : hash;
    } catch {
      return undefined;
    }
  }
}
