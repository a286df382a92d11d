import { assertRootedPath, matchesGlob, parentPathOf } from '@zorlen/core';
import type { WatchRequest } from '@zorlen/types';

/**
 * Which paths one watch hears of, prepared for many questions. A question costs no more for a watch of a
 * thousand files than for one of a single file.
 */
export class WatchScope {
  readonly #watched: ReadonlySet<string>;
  /** Every folder on the way to a watched path. */
  readonly #above: ReadonlySet<string>;
  readonly #isRecursive: boolean;
  readonly #includes: readonly string[];
  readonly #excludes: readonly string[];

  constructor({ paths, recursive = false, includes = [], excludes = [] }: WatchRequest) {
    this.#watched = new Set(paths.map(canonicalizePath));
    this.#above = new Set(Array.from(this.#watched).flatMap(ancestorsOf));
    this.#isRecursive = recursive;
    this.#includes = includes;
    this.#excludes = excludes;
  }

  admits(path: string): boolean {
    const matches = (glob: string) => matchesGlob(path, glob);
    return (
      this.isPathMatched(path) &&
      !this.#excludes.some(matches) &&
      (this.#includes.length === 0 || this.#includes.some(matches))
    );
  }

  /** Whether the path is watched, the globs aside. */
  isPathMatched(path: string): boolean {
    for (let folder = path; !this.#watched.has(folder); folder = parentPathOf(folder)) {
      if (folder === '' || (folder !== path && !this.#isRecursive)) return false;
    }
    return true;
  }

  /** Whether a change of anything at or below the prefix may concern the watch. */
  isSummaryMatched(prefix: string): boolean {
    return prefix === '' || this.isAboveWatched(prefix) || this.isPathMatched(prefix);
  }

  /** Whether the watch listens to everything below the path. */
  isTreeMatched(path: string): boolean {
    return this.#isRecursive && this.isPathMatched(path);
  }

  /** Whether the path is a watched one or on the way there. */
  leadsToWatched(path: string): boolean {
    return this.#watched.has(path) || this.#above.has(path);
  }

  /** Whether a watched path lies below the folder. */
  isAboveWatched(folder: string): boolean {
    return this.#above.has(folder);
  }
}

/** Consumers may spell the root as "/". */
function canonicalizePath(path: string): string {
  return assertRootedPath(path.replace(/^\/+/, ''));
}

/** The folders above a path, the nearest first and the root last. */
export function ancestorsOf(path: string): string[] {
  const ancestors: string[] = [];
  for (let current = path; current !== '';) {
    current = parentPathOf(current);
    ancestors.push(current);
  }
  return ancestors;
}
