import {
  NodeFsChannelClosedError,
  type InternalAuthority,
  type NodeFsProviderClient,
} from '@zorlen/filesystem';
import {
  closeParameterActor,
  createParameterSetActor,
  type ParameterSetActor,
} from '@zorlen/parameters';
import type { WatchEvent, WatchHandle, WatchRequest } from '@zorlen/types';
import { waitFor, type SnapshotFrom } from 'xstate';
import type { RuntimeClients } from '../runtime-clients.ts';
import { ModelDescriber } from './model-describer.ts';
import { throwFailures } from './throw-failures.ts';

/**
 * A model takes seconds to be looked at. When it takes longer, the edits that wait for that are given up, before the
 * main process stops waiting: it can then tell the person which ones.
 */
const lastEditsMilliseconds = 8_000;

/** The saved parameters of a project's models: one actor for each folder and entry, opened on first use. */
export class ParameterActors {
  readonly #files: Pick<InternalAuthority, 'open'>;
  readonly #runtimes: RuntimeClients;
  /** The actors by the JSON text of [root, entry]. */
  readonly #actors = new Map<string, ParameterSetActor>();
  #isClosing = false;

  constructor(files: Pick<InternalAuthority, 'open'>, runtimes: RuntimeClients) {
    this.#files = files;
    this.#runtimes = runtimes;
  }

  /** The entry is a canonical path below the root. */
  open(root: string, entry: string): ParameterSetActor {
    if (this.#isClosing) throw new Error('The project is closing.');
    const key = JSON.stringify([root, entry]);
    const actor = this.#actors.get(key);
    if (actor?.getSnapshot().matches({ open: 'uncertain' })) {
      // This actor never writes again. Another one begins with what the record holds now.
      actor.stop();
      this.#actors.delete(key);
    }
    return this.#actors.getOrInsertComputed(key, () => this.#create(root, entry));
  }

  /** Settles once the edits that were taken are written or refused, or when the signal aborts. */
  async settled(signal: AbortSignal): Promise<void> {
    const options = { signal, timeout: lastEditsMilliseconds };
    const waits = Array.from(this.#actors.values(), (actor) => waitFor(actor, isAtRest, options));
    await Promise.allSettled(waits);
  }

  /** Closes what is open of a folder, and then lets go of the folder. */
  async releaseRoot(root: string, release: () => void): Promise<void> {
    const keys = Array.from(this.#actors.keys()).filter((key) => rootOf(key) === root);
    for (const result of await Promise.allSettled(keys.map((key) => this.#close(key)))) {
      if (result.status === 'fulfilled') continue;
      console.error(
        "[project host] a released root's parameter write did not close",
        result.reason,
      );
    }
    this.#runtimes.close(root);
    release();
  }

  /** Closes what is open, and opens nothing any more. */
  async closeAll(): Promise<void> {
    this.#isClosing = true;
    const closes = Array.from(this.#actors.keys(), (key) => this.#close(key));
    throwFailures('Not every parameter write could close.', await Promise.allSettled(closes));
  }

  async #close(key: string): Promise<void> {
    const actor = this.#actors.get(key)!;
    this.#actors.delete(key);
    const snapshot = actor.getSnapshot();
    const { active, target } = snapshot.context;
    // Nobody has agreed to that change yet, so it is no loss.
    const unconfirmed = snapshot.matches({ open: 'confirmation' }) && active?.request.requestId;
    let isEditLost = false;
    actor.on('cancelled', ({ requestId }) => {
      isEditLost ||= requestId !== unconfirmed;
    });
    await closeParameterActor(actor, key);
    if (!isEditLost) return;
    throw new Error(`The last changes to the parameters of ${target.entry} could not be saved.`);
  }

  #create(root: string, entry: string): ParameterSetActor {
    const files = this.#files.open(root);
    const model = new ModelDescriber(this.#runtimes, root, entry);
    return createParameterSetActor({
      target: { authority: files.id, root, entry },
      files: {
        exists: (path) => files.exists(path),
        readFile: (path) => files.readFile(path),
        writeFileChecked: (write) => files.writeFileChecked(write),
        watchReady: (request, onEvent) =>
          watchReady(files, request, (event) => {
            model.outdate();
            onEvent(event);
          }),
      },
      resolve: (_target, signal, resolution) => model.describe(signal, resolution),
    });
  }
}

/** Whether the actor does nothing, or waits for a person who may be gone or for files that are. */
function isAtRest(snapshot: SnapshotFrom<ParameterSetActor>): boolean {
  const { active, pending } = snapshot.context;
  const isStuck = (['confirmation', 'disconnected', 'uncertain'] as const).some((open) =>
    snapshot.matches({ open }),
  );
  return isStuck || (!active && pending.length === 0);
}

function rootOf(key: string): string {
  const [root] = JSON.parse(key) as [root: string, entry: string];
  return root;
}

/** A lost watch tells "reset" like one that missed events. Whether there are still files tells them apart. */
function watchReady(
  files: NodeFsProviderClient,
  request: WatchRequest,
  onEvent: (event: WatchEvent) => void,
): WatchHandle {
  const closed = Promise.withResolvers<void>();
  const handOnReset = async (event: WatchEvent) => {
    try {
      await files.exists(request.paths[0] ?? '');
    } catch (error) {
      if (error instanceof NodeFsChannelClosedError) return closed.resolve();
    }
    onEvent(event);
  };
  const watch = files.watch(request, (event) =>
    event.type === 'reset' ? void handOnReset(event) : onEvent(event),
  );
  return {
    ready: watch.then(() => undefined),
    closed: closed.promise,
    unsubscribe: () => void watch.then((end) => end()).catch(() => undefined),
  };
}
