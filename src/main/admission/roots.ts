import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { codeOf } from '@zorlen/core';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';
import { renameOverSync, replaceFileSync } from '../replace-file.ts';

/** The folders that a person chose to work in. Each covers everything below it. */
export interface ProjectRootRegistry {
  admit(directory: string): void;
  /** Returns false when the folder was not admitted. Throws when that can't be remembered, and nothing changes. */
  revoke(directory: string): boolean;
  /** The folders as they were admitted, in that order. */
  roots(): string[];
  isTrusted(directory: string): boolean;
  /** The one path by which hosts and stores know a trusted folder, however it was reached. */
  canonical(directory: string): string | undefined;
}

export interface ProjectRootOptions {
  /** The file that keeps the folders. Without it they are trusted until the application ends. */
  readonly storePath?: string;
  /** Hears where a store went that could not be understood. */
  onQuarantine?(path: string): void;
}

export function createProjectRootRegistry({
  storePath,
  onQuarantine,
}: ProjectRootOptions = {}): ProjectRootRegistry {
  const store = storePath === undefined ? undefined : new RootStore(storePath, onQuarantine);
  const roots = new Set(store?.load());

  const canonical = (directory: string): string | undefined => {
    if (!isAbsolute(directory)) return undefined;
    const path = realPathOf(resolve(directory));
    const isBelow = (root: string) => liesWithin(path, root);
    // Most roots are real paths already. Following all of them could wait for a drive that is away.
    return [...roots].some(isBelow) || [...roots].map(realPathOf).some(isBelow) ? path : undefined;
  };

  return {
    admit(directory) {
      const root = resolve(directory);
      if (roots.has(root)) return;
      roots.add(root);
      try {
        store?.save([...roots]);
      } catch {
        // The folder stays trusted until the application ends.
      }
    },
    revoke(directory) {
      const root = resolve(directory);
      if (!roots.has(root)) return false;
      store?.save([...roots].filter((other) => other !== root));
      return roots.delete(root);
    },
    roots: () => [...roots],
    isTrusted: (directory) => canonical(directory) !== undefined,
    canonical,
  };
}

class RootStore {
  readonly #path: string;
  readonly #onQuarantine: ((path: string) => void) | undefined;
  #isUnread = false; // it may hold folders, so it is never written over

  constructor(path: string, onQuarantine?: (path: string) => void) {
    this.#path = path;
    this.#onQuarantine = onQuarantine;
  }

  load(): string[] {
    let text: string;
    try {
      text = readFileSync(this.#path, 'utf8');
    } catch (error) {
      this.#isUnread = codeOf(error) !== 'ENOENT';
      return [];
    }
    const stored = parseList(text);
    if (stored) return stored.filter(isAbsolutePath).map((path) => resolve(path));
    this.#isUnread = true;
    try {
      this.#setAside();
    } catch {
      // The next save tries again.
    }
    return [];
  }

  save(roots: readonly string[]): void {
    if (this.#isUnread && existsSync(this.#path)) this.#setAside();
    mkdirSync(dirname(this.#path), { recursive: true });
    replaceFileSync(this.#path, `${JSON.stringify(roots, undefined, 2)}\n`);
  }

  #setAside(): void {
    const time = new Date().toISOString().replaceAll(/[:.]/g, '-');
    const name = `${basename(this.#path, '.json')}.corrupt-${time}.json`;
    const quarantined = join(dirname(this.#path), name);
    renameOverSync(this.#path, quarantined);
    this.#isUnread = false;
    this.#onQuarantine?.(quarantined);
  }
}

function parseList(text: string): unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value);
}
