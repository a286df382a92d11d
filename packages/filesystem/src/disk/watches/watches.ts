import type { EndWatch, WatchEvent, WatchRequest } from '@zorlen/types';
import type { RootFolder } from '../root-folder.ts';
import { FolderWatch } from './folder-watch.ts';

/** The watches of one provider, and the work that they have in hand. */
export class Watches {
  readonly #root: RootFolder;
  readonly #open = new Set<FolderWatch>();
  readonly #pending = new Set<Promise<void>>();
  readonly #failures: unknown[] = [];

  constructor(root: RootFolder) {
    this.#root = root;
  }

  /** Settles once everything that happens from then on will be told. */
  async open(request: WatchRequest, handler: (event: WatchEvent) => void): Promise<EndWatch> {
    const watch = new FolderWatch(this.#root, request, handler, (work) => this.#track(work));
    const end = () => {
      this.#open.delete(watch);
      watch.end();
    };
    this.#open.add(watch);
    try {
      await watch.begin();
      return end;
    } catch (error) {
      end();
      throw error;
    }
  }

  /** Ends all watches and waits for their work. Only now it is told what of it failed. */
  async close(): Promise<void> {
    for (const watch of this.#open) watch.end();
    this.#open.clear();
    while (this.#pending.size > 0) await Promise.all(this.#pending);
    if (this.#failures.length > 0) {
      throw new AggregateError(this.#failures, 'Some changes of the folder could not be followed.');
    }
  }

  #track(work: Promise<void>): void {
    const tracked = work
      .catch((error: unknown) => void this.#failures.push(error))
      .then(() => void this.#pending.delete(tracked));
    this.#pending.add(tracked);
  }
}
