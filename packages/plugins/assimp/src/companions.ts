import {
  assertRootedPath,
  isNotFoundError,
  joinRootedPath,
  parentPathOf,
  spellingsOf,
  VirtualPathError,
} from '@zorlen/core';
import { fileNameOfUri } from '@zorlen/gltf';
import type { KernelRuntime, ResolvedSources } from '@zorlen/runtime';

type ProjectFiles = Pick<KernelRuntime, 'filesystem' | 'fileContentCache'>;

/** Finds the files that a model refers to by names, such as those of its materials. */
export class Companions {
  /** Names that lead to no file. */
  readonly missing = new Set<string>();
  readonly #files: ProjectFiles;
  readonly #folder: string;
  readonly #resolved = new Set<string>();
  readonly #unresolved = new Set<string>();

  constructor(files: ProjectFiles, entryPath: string) {
    this.#files = files;
    this.#folder = parentPathOf(entryPath);
  }

  /** All files that were looked for. */
  get sources(): ResolvedSources {
    return {
      resolved: [...this.#resolved],
      unresolved: [...this.#unresolved],
      holdsWhileUnchanged: true,
    };
  }

  async read(name: string): Promise<Uint8Array | undefined> {
    for (const path of this.#placesOf(name)) {
      const bytes = await readProjectFile(this.#files, path);
      this.#note(path, bytes !== undefined);
      if (bytes) return bytes;
    }
    this.missing.add(name);
    return undefined;
  }

  async find(name: string): Promise<void> {
    for (const path of this.#placesOf(name)) {
      const isThere =
        this.#files.fileContentCache.has(path) || (await this.#files.filesystem.exists(path));
      this.#note(path, isThere);
      if (isThere) return;
    }
  }

  #note(path: string, isThere: boolean): void {
    (isThere ? this.#resolved : this.#unresolved).add(path);
  }

  /**
   * Where the file may be: at the place that is named, as seen from the model or, behind a "/", from the project. Many
   * models name it as it was on their author's computer, and have it beside them.
   */
  #placesOf(name: string): ReadonlySet<string> {
    const spellings = [name, fileNameOfUri(name)]
      .flatMap(spellingsOf)
      .map((spelling) => spelling.replaceAll('\\', '/'));
    const places = spellings.flatMap((path) => {
      const isElsewhere = /^[a-z][a-z\d+.-]*:/i.test(path); // such as "C:/wood.png"
      const named = path.startsWith('/') ? path.slice(1) : joinRootedPath(this.#folder, path);
      const beside = joinRootedPath(this.#folder, path.slice(path.lastIndexOf('/') + 1));
      return isElsewhere ? [beside] : [named, beside];
    });
    return new Set(places.flatMap(placeWithin));
  }
}

/** Gives nothing for a path that leaves the project: whatever is there is no part of the model. */
function placeWithin(path: string): string[] {
  try {
    return [assertRootedPath(path)];
  } catch (error) {
    if (error instanceof VirtualPathError) return [];
    throw error;
  }
}

export async function readProjectFile(
  { filesystem, fileContentCache }: ProjectFiles,
  path: string,
): Promise<Uint8Array | undefined> {
  const known = fileContentCache.get(path);
  if (known) return known;
  try {
    return await filesystem.readFile(path);
  } catch (error) {
    if (isNotFoundError(error)) return undefined;
    throw error;
  }
}
