import { createSerialQueue, every } from '@zorlen/core';
import type { EndWatch, WatchEvent, WatchRequest } from '@zorlen/types';
import { identityOf } from '../identity.ts';
import { isUnreachable } from '../reads/stat.ts';
import type { RootFolder } from '../root-folder.ts';
import { FolderWatch } from './folder-watch.ts';

/**
 * The system tells nothing when a folder above the root is moved away or a link there is turned. One look at the root
 * serves all of its watches.
 */
const ROOT_CHECK_INTERVAL = 1000; // milliseconds

/**
 * A drive that is away may hold up each look for minutes, and a process has four threads for all its disk access. So
 * the checks of all roots share one: projects elsewhere can still be saved.
 */
const inTurn = createSerialQueue();

/** The watches of one provider, and the work that they have in hand. */
export class Watches {
  readonly #root: RootFolder;
  readonly #open = new Set<FolderWatch>();
  readonly #pending = new Set<Promise<void>>();
  readonly #failures: unknown[] = [];
  #stopChecks: (() => void) | undefined;
  #isChecking = false;

  constructor(root: RootFolder) {
    this.#root = root;
  }

  /** Settles once everything that happens from then on will be told. */
  async open(request: WatchRequest, handler: (event: WatchEvent) => void): Promise<EndWatch> {
    const watch = new FolderWatch(this.#root, request, handler, (work) => this.#track(work));
    const end = () => {
      this.#open.delete(watch);
      watch.end();
      if (this.#open.size === 0) this.#endChecks();
    };
    this.#open.add(watch);
    this.#stopChecks ??= every(ROOT_CHECK_INTERVAL, () => void this.#checkRoot());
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
    this.#endChecks();
    for (const watch of this.#open) watch.end();
    this.#open.clear();
    while (this.#pending.size > 0) await Promise.all(this.#pending);
    if (this.#failures.length > 0) {
      throw new AggregateError(this.#failures, 'Some changes of the folder could not be followed.');
    }
  }

  async #checkRoot(): Promise<void> {
    if (this.#isChecking) return;
    this.#isChecking = true;
    try {
      const identity = await inTurn(() => identityOfRoot(this.#root));
      for (const watch of this.#open) watch.checkRoot(identity);
    } catch {
      // The next check may tell more.
    } finally {
      this.#isChecking = false;
    }
  }

  #endChecks(): void {
    this.#stopChecks?.();
    this.#stopChecks = undefined;
  }

  #track(work: Promise<void>): void {
    const tracked = work
      .catch((error: unknown) => void this.#failures.push(error))
      .then(() => void this.#pending.delete(tracked));
    this.#pending.add(tracked);
  }
}

async function identityOfRoot(root: RootFolder): Promise<string | undefined> {
  try {
    return await root.read('', async ({ stats }) => identityOf(stats));
  } catch (error) {
    if (isUnreachable(error)) return undefined;
    throw error;
  }
}
