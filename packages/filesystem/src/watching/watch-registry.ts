import { parentPathOf, Topic } from '@zorlen/core';
import type {
  ChangeSetWatchRequest,
  EndWatch,
  FileSystemProvider,
  WatchChangeEntry,
  WatchChangeSet,
  WatchEvent,
} from '@zorlen/types';
import { scopeChangeSet } from './change-sets.ts';
import { WatchScope } from './watch-scope.ts';

type OpenWatch = NonNullable<FileSystemProvider['watch']>;

/** Serves any number of change-set watches of one root from a single watch of all of it. */
export class WatchRegistry {
  readonly #open: OpenWatch;
  readonly #sets = new Topic<WatchChangeSet>({ name: 'WatchRegistry.sets' });
  #rootWatch: Promise<EndWatch> | undefined;
  #generation = 0;
  /** What happened in the current task: it becomes one set. */
  #events: WatchEvent[] = [];

  constructor(open: OpenWatch) {
    this.#open = open;
  }

  async watchChangeSets(
    request: ChangeSetWatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): Promise<EndWatch> {
    const scope = new WatchScope(request);
    const unsubscribe = this.#sets.subscribe((set) => {
      const scoped = scopeChangeSet(set, scope);
      if (scoped) handler(scoped);
    });
    const end = async () => {
      unsubscribe();
      if (this.#sets.size > 0) return;
      const rootWatch = this.#rootWatch;
      this.#rootWatch = undefined;
      await (
        await rootWatch
      )?.();
    };
    this.#rootWatch ??= this.#open({ paths: [''], recursive: true }, (event) => this.#hear(event));
    try {
      await this.#rootWatch;
    } catch (error) {
      await end().catch(() => undefined);
      throw error;
    }
    return end;
  }

  #hear(event: WatchEvent): void {
    if (this.#events.push(event) === 1) queueMicrotask(() => this.#publish());
  }

  #publish(): void {
    const events = this.#events;
    this.#events = [];
    this.#generation += 1;
    this.#sets.emit(changeSetOf(events, this.#generation));
  }
}

function changeSetOf(events: readonly WatchEvent[], generation: number): WatchChangeSet {
  const entries = events.flatMap((event) => (event.type === 'reset' ? [] : [entryOf(event)]));
  if (entries.length < events.length) {
    return { generation, entries: [], touchedDirectories: [], reset: { prefix: '' } };
  }
  const paths = entries.flatMap(({ path, oldPath = path }) => [oldPath, path]);
  return { generation, entries, touchedDirectories: Array.from(new Set(paths.map(parentPathOf))) };
}

function entryOf(event: Exclude<WatchEvent, { type: 'reset' }>): WatchChangeEntry {
  // Nobody can ask any more what a lost entry was. Watches below a folder have to hear of it, and below a file there
  // are none.
  const kind = 'dir';
  switch (event.type) {
    case 'change':
      return { op: 'changed', path: event.path, kind: event.kind ?? kind };
    case 'delete':
      return { op: 'deleted', path: event.path, kind };
    case 'rename':
      return { op: 'moved', path: event.newPath, oldPath: event.oldPath, kind };
  }
}
