import type { Unsubscribe } from '@zorlen/core';
import type { Project } from '../project/project.ts';

/** Installed packages, and values that the page itself has saved. */
const notEdited = /^(node_modules|\.qiv)\//;

export function isEdited(path: string): boolean {
  return !notEdited.test(path);
}

export interface UsedFilesListener {
  /** The model's host hears of it too, unless it is stuck. */
  onSave(path: string, hash: string): void;
  /** The file was away for a while, for instance with its folder, and is there again as it was. */
  onReturn(): void;
}

/** Tells what happens to the files that a model was made from. */
export class UsedFiles {
  readonly #project: Pick<Project, 'files' | 'follow'>;
  readonly #listener: UsedFilesListener;
  readonly #followed = new Map<string, Unsubscribe>();

  constructor(project: Pick<Project, 'files' | 'follow'>, listener: UsedFilesListener) {
    this.#project = project;
    this.#listener = listener;
  }

  /** Takes the place of the files before them. */
  follow(paths: readonly string[]): void {
    const sources = new Set(paths.filter(isEdited));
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
    let isAway = false;
    return this.#project.follow(path, async () => {
      const hash = await this.#hashOf(path);
      const wasAway = isAway;
      isAway = hash === undefined;
      if (hash === undefined) return;
      if (before !== undefined && before !== hash) this.#listener.onSave(path, hash);
      else if (wasAway) this.#listener.onReturn();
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
