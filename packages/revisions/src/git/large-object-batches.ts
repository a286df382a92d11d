// Fetches many large objects with one command. Each start of Git LFS takes as long as some megabytes on their way.

import { join } from 'node:path';
import { createSerialQueue, every } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionRemote } from '../contract/port.ts';
import { ImmutableRevisionTree, type LfsPointer } from '../contract/tree.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';
import type { LargeObjectStore } from '../large-objects/store.ts';
import { treeObject } from '../objects/tree-ids.ts';
import { fetchObjectsWithinLimits } from './download-limits.ts';
import type { AuthorizationFor } from './environment.ts';
import { isUnanswered, transferVerdict, type Verdict } from './large-object-verdicts.ts';
import { writePassingTree } from './loose-objects.ts';
import { relayedRemote } from './relay.ts';
import { runAtRemote } from './remote-commands.ts';
import type { GitStore } from './store.ts';

export interface LargeObjectBatchOptions {
  readonly store: GitStore;
  readonly largeObjects: Pick<LargeObjectStore, 'holds'>;
  readonly authorizationFor?: AuthorizationFor | undefined;
  /** The options that the command begins with. */
  readonly settings: readonly string[];
}

export interface LargeObjectBatch {
  readonly remote: RevisionRemote;
  readonly pointers: readonly LfsPointer[];
  readonly signal: AbortSignal | undefined;
  /** Called for each object once it is here. */
  readonly arrived: (pointer: LfsPointer) => void;
}

export interface BatchOutcome {
  readonly verdict: Verdict;
  /** The remote can't be asked for anything now. */
  readonly isUnanswered?: boolean;
}

/** By default, Git LFS tries for half a minute to get an object that a server can't give, and all others would wait. */
const fewTries = ['-c', 'lfs.transfer.maxretries=1'];

/** How often to see what has arrived, in milliseconds. */
const lookingInterval = 250;

export function createLargeObjectBatches(options: LargeObjectBatchOptions) {
  const { store, largeObjects, authorizationFor, settings } = options;
  const inOrder = createSerialQueue(); // two checkouts may want the same objects

  /** Git LFS fetches what a tree names, so it gets one of exactly these objects. */
  const fetchInto = async (
    folder: string,
    { remote, signal }: LargeObjectBatch,
    pointers: readonly LfsPointer[],
  ) => {
    const files = pointers.map((pointer, index) => ({
      path: `${index}`,
      content: pointerFileOf(pointer),
    }));
    const tree = await treeObject(new ImmutableRevisionTree(files), await store.format());
    await writePassingTree(folder, tree);
    const authorization = await authorizationFor?.(remote);
    const command = [...settings, ...fewTries, 'lfs', 'fetch', relayedRemote, tree.oid];
    const limits = { gitFolder: store.gitFolder, remote, signal };
    return fetchObjectsWithinLimits(limits, pointers, (limited) =>
      runAtRemote(store, command, {
        remote: { address: remote, authorization, folder },
        env: { GIT_OBJECT_DIRECTORY: join(folder, 'objects'), GIT_LFS_FORCE_PROGRESS: '1' },
        signal: limited,
      }),
    );
  };

  const fetchBatch = async (batch: LargeObjectBatch): Promise<BatchOutcome> => {
    const missing = new Map(batch.pointers.map((pointer) => [pointer.oid, pointer]));
    const look = async () => {
      for (const pointer of missing.values()) {
        const isHere = await largeObjects.holds(pointer);
        if (isHere && missing.delete(pointer.oid)) batch.arrived(pointer);
      }
    };
    await look();
    if (missing.size === 0) return { verdict: 'done' };
    const asked = new Set(missing.keys());
    const stopLooking = every(lookingInterval, () => void look());
    try {
      const result = await store.withRefs([], (folder) =>
        fetchInto(folder, batch, [...missing.values()]),
      );
      await look();
      if (missing.size === 0) return { verdict: 'done' };
      if (result instanceof RevisionPortError) {
        return { verdict: result, isUnanswered: result.code === 'DISK_FULL' };
      }
      const verdict = transferVerdict(result, asked, batch.remote);
      return {
        verdict,
        isUnanswered: verdict === 'none' || (verdict !== 'lacks' && isUnanswered(result)),
      };
    } finally {
      stopLooking();
      missing.clear(); // a look that is still under way tells nobody
    }
  };

  return (batch: LargeObjectBatch): Promise<BatchOutcome> =>
    inOrder(() => {
      batch.signal?.throwIfAborted();
      return fetchBatch(batch);
    });
}
