import { createSerialQueue } from '@zorlen/core';
import type { WatchEvent, WatchRequest } from '@zorlen/types';
import { WatchScope } from '../../watching/watch-scope.ts';
import type { RootFolder } from '../root-folder.ts';
import { WatchDelivery } from './watch-delivery.ts';
import { joinWatchQueue } from './watch-queue.ts';
import { WatchedFolders, type Sighting } from './watched-folders.ts';

const reset: WatchEvent = { type: 'reset' };

/**
 * Tells one subscriber of changes below a root. The system only tells where something happened; a look at the
 * disk tells what. Whatever stays unclear is told as a reset.
 */
export class FolderWatch {
  readonly #scope: WatchScope;
  readonly #delivery: WatchDelivery;
  readonly #folders: WatchedFolders;
  readonly #noticed = new Set<string>();
  readonly #leaveQueue: () => void;
  /** A folder that goes and comes back is left and joined again: what was seen first has to be acted on first. */
  readonly #inTurn = createSerialQueue();

  constructor(
    root: RootFolder,
    request: WatchRequest,
    handler: (event: WatchEvent) => void,
    track: (work: Promise<void>) => void,
  ) {
    this.#scope = new WatchScope(request);
    this.#delivery = new WatchDelivery(handler, track);
    this.#folders = new WatchedFolders(root, this.#scope, (path) => this.#noticed.add(path));
    this.#leaveQueue = joinWatchQueue((mayHaveLost) => {
      if (mayHaveLost) this.#delivery.classify(this.#inTurn(() => this.#beginAnew()));
      else if (this.#noticed.size > 0) {
        this.#delivery.classify(this.#inTurn(() => this.#classifyNoticed()));
      }
    });
  }

  async begin(): Promise<void> {
    const begun = this.#inTurn(() => this.#folders.look(['']));
    // What happens meanwhile is told afterwards.
    this.#delivery.classify(begun.then(() => []).catch(() => []));
    await begun;
  }

  /** Takes which folder the root's path leads to now, if any: it may be another than the one listened to. */
  checkRoot(identity: string | undefined): void {
    this.#delivery.classify(this.#inTurn(() => this.#followRoot(identity)));
  }

  end(): void {
    this.#delivery.end();
    this.#leaveQueue();
    this.#folders.close();
  }

  async #followRoot(identity: string | undefined): Promise<WatchEvent[]> {
    const before = this.#folders.rootIdentity;
    if (identity === before) return [];
    const events = await this.#classify(['']).catch(() => [reset]);
    // Where the folder can't be listened to, each check tries again, and only the first one has news.
    return this.#folders.rootIdentity === before ? [] : events;
  }

  #classifyNoticed(): Promise<WatchEvent[]> {
    const paths = Array.from(this.#noticed);
    this.#noticed.clear();
    return this.#classify(paths);
  }

  async #classify(paths: readonly string[]): Promise<WatchEvent[]> {
    try {
      const sightings = await this.#folders.look(paths);
      const linked = await this.#folders.lookThroughLinks(sightings);
      return eventsOf([...sightings, ...linked], this.#scope);
    } catch {
      return this.#beginAnew();
    }
  }

  async #beginAnew(): Promise<WatchEvent[]> {
    this.#noticed.clear();
    this.#folders.leave();
    await this.#folders.look(['']);
    return [reset];
  }
}

function eventsOf(sightings: readonly Sighting[], scope: WatchScope): WatchEvent[] {
  const events = sightings.flatMap((sighting) => eventOf(sighting, scope) ?? []);
  // Reading everything again once serves for all resets of a batch.
  const lastReset = events.findLastIndex(({ type }) => type === 'reset');
  return events.filter(({ type }, index) => type !== 'reset' || index === lastReset);
}

function eventOf({ path, kind }: Sighting, scope: WatchScope): WatchEvent | undefined {
  // When a folder on the way is gone, so is all that is watched below it.
  if (kind === 'unknown' || (kind === 'absent' && scope.isAboveWatched(path))) {
    return reset;
  }
  if (!scope.admits(path)) return undefined;
  return kind === 'absent' ? { type: 'delete', path } : { type: 'change', path, kind };
}
