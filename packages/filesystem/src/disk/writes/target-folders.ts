import { dirname } from 'node:path';
import type { HeldEntry, RootFolder } from '../root-folder.ts';
import { syncFolder, syncName } from './atomic-write.ts';
import { ensureFolder } from './folders.ts';

/** The folders that one call writes into: each is prepared and held once, and synced once. */
export class TargetFolders implements AsyncDisposable {
  readonly #root: RootFolder;
  readonly #sweep: (folder: HeldEntry) => Promise<void>;
  readonly #held = new Map<string, Promise<HeldEntry>>();
  readonly #synced = new Map<string, Promise<void>>();
  /** Folders that got new folders: the names of those have to last as well. */
  readonly #extended = new Set<string>();
  #extendedSynced: Promise<unknown> | undefined;

  constructor(root: RootFolder, sweep: (folder: HeldEntry) => Promise<void>) {
    this.#root = root;
    this.#sweep = sweep;
  }

  /** Creates the folder if it is missing. */
  prepare(path: string): Promise<HeldEntry> {
    return this.#held.getOrInsertComputed(path, async () => {
      for (const { within } of await ensureFolder(this.#root, path)) this.#extended.add(within);
      return this.#hold(path);
    });
  }

  /** Fails if the folder is missing. */
  enter(path: string): Promise<HeldEntry> {
    return this.#held.getOrInsertComputed(path, () => this.#hold(path));
  }

  async #hold(path: string): Promise<HeldEntry> {
    const folder = await this.#root.holdFolder(path, 'mutate');
    await this.#sweep(folder);
    return folder;
  }

  /** Makes the name of a file that was put in place last, together with all others of its folder. */
  async syncName(file: string): Promise<void> {
    this.#extendedSynced ??= Promise.all(Array.from(this.#extended, syncFolder));
    await this.#extendedSynced;
    const shared = process.platform === 'win32' ? file : dirname(file);
    await this.#synced.getOrInsertComputed(shared, () => syncName(file));
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const folder of await Promise.allSettled(this.#held.values())) {
      if (folder.status === 'fulfilled') folder.value[Symbol.dispose]();
    }
  }
}
