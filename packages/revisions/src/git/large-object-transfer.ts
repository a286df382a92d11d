// Brings large objects from the remotes into the project's store. Git LFS moves the bytes, so no object lies in memory.

import { createHash } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mapInLanes, randomUuid } from '@zorlen/core';
import {
  LargeObjectsElsewhereError,
  NoLargeObjectsError,
  RevisionPortError,
} from '../contract/errors.ts';
import type { FetchLargeObjectsOptions, RevisionRemote } from '../contract/port.ts';
import type { LfsPointer } from '../contract/tree.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';
import type { LargeObjectStore } from '../large-objects/store.ts';
import { fetchObjectsWithinLimits } from './download-limits.ts';
import type { AuthorizationFor } from './environment.ts';
import { createLargeObjectBatches } from './large-object-batches.ts';
import { foreignBytes, transferVerdict, type Verdict } from './large-object-verdicts.ts';
import { runAtRemote } from './remote-commands.ts';
import type { GitStore } from './store.ts';
import { hostOf } from './transport-values.ts';

export interface TransferOptions {
  readonly store: GitStore;
  readonly largeObjects: Pick<LargeObjectStore, 'holds'>;
  readonly listRemotes: () => Promise<RevisionRemote[]>;
  readonly authorizationFor?: AuthorizationFor | undefined;
}

/** Objects that are fetched side by side. Each may be as large as the connection is wide. */
const fetchingLanes = 4;

/** Git LFS moves whole objects, whatever the person's settings say. */
const settings = ['lfs.fetchinclude=', 'lfs.fetchexclude=', 'lfs.skipdownloaderrors=false'].flatMap(
  (setting) => ['-c', setting],
);

export function createLargeObjectTransfer(options: TransferOptions) {
  const { store, largeObjects, listRemotes, authorizationFor } = options;
  const underWay = new Map<string, Promise<Verdict>>();
  const fetchBatch = createLargeObjectBatches({ ...options, settings });

  const fetchFrom = async (
    remote: RevisionRemote,
    pointer: LfsPointer,
    signal: AbortSignal | undefined,
  ): Promise<Verdict> => {
    const hash = createHash('sha256');
    let size = 0;
    const progress = openProgress();
    const authorization = await authorizationFor?.(remote);
    const limits = { gitFolder: store.gitFolder, remote, signal };
    const result = await fetchObjectsWithinLimits(limits, [pointer], (limited) =>
      runAtRemote(store, [...settings, 'lfs', 'smudge'], {
        remote: { address: remote, authorization },
        env: progress.env,
        hasGoneOn: progress.hasGoneOn,
        input: [pointerFileOf(pointer)],
        signal: limited,
        onOutput(piece) {
          hash.update(piece);
          size += piece.length;
        },
      }),
    ).finally(progress.close);
    if (result instanceof RevisionPortError) return result;
    if (result.exitCode !== 0) return transferVerdict(result, new Set([pointer.oid]), remote);
    const isOwn = size === pointer.size && hash.digest('hex') === pointer.oid;
    if (isOwn && (await largeObjects.holds(pointer))) return 'done';
    return foreignBytes();
  };

  /** Several may want the same object at once. Whoever waits for another's transfer that fails tries it again. */
  const fetchOnce = async (
    remote: RevisionRemote,
    pointer: LfsPointer,
    signal: AbortSignal | undefined,
  ): Promise<Verdict> => {
    const { oid } = pointer;
    for (let other = underWay.get(oid); other; other = underWay.get(oid)) {
      await other.catch(() => undefined);
      signal?.throwIfAborted();
    }
    if (await largeObjects.holds(pointer)) return 'done';
    const fetching = fetchFrom(remote, pointer, signal);
    underWay.set(oid, fetching);
    try {
      return await fetching;
    } finally {
      if (underWay.get(oid) === fetching) underWay.delete(oid);
    }
  };

  return {
    /** The options that each command of Git LFS begins with. */
    settings,

    /**
     * The backup is asked first, and each further remote for what those before it couldn't give. Objects that arrive stay,
     * whatever happens to others.
     */
    async fetchLargeObjectsByOid(
      pointers: readonly LfsPointer[],
      {
        signal,
        onLargeObject,
        from = () => true,
      }: FetchLargeObjectsOptions & {
        /** Whether the remote is asked. */
        readonly from?: (remote: RevisionRemote) => boolean;
      } = {},
    ): Promise<void> {
      const missing = new Map(pointers.map((pointer) => [pointer.oid, pointer]));
      const arrived = ({ oid }: LfsPointer) => {
        missing.delete(oid);
        onLargeObject?.(oid);
      };
      for (const pointer of new Map(missing).values()) {
        if (await largeObjects.holds(pointer)) arrived(pointer);
      }
      if (missing.size === 0) return;
      let without: RevisionRemote | undefined;
      /** Returns what was wrong beside objects that the remote lacks. */
      const askRemote = async (remote: RevisionRemote): Promise<RevisionPortError | undefined> => {
        const lacking = new Set<string>();
        for (const pointers of batchesOf([...missing.values()])) {
          const { verdict, isUnanswered } = await fetchBatch({ remote, pointers, signal, arrived });
          if (verdict === 'lacks') for (const { oid } of pointers) lacking.add(oid);
          else if (verdict === 'none') {
            without ??= remote;
            return undefined;
          } else if (verdict !== 'done' && isUnanswered) return verdict;
        }
        const left = [...missing.values()].filter(({ oid }) => !lacking.has(oid));
        let refusal: RevisionPortError | undefined;
        await mapInLanes(left, fetchingLanes, async (pointer) => {
          signal?.throwIfAborted();
          const verdict = await fetchOnce(remote, pointer, signal);
          if (verdict === 'done') arrived(pointer);
          else if (verdict === 'none') without ??= remote;
          else if (verdict !== 'lacks') refusal ??= verdict;
        });
        return refusal;
      };
      let refusal: Error | undefined;
      const remotes = (await listRemotes()).filter(from);
      const agreed = remotes.filter((remote) => remote.isConnected || remote.givesLargeObjects);
      for (const remote of agreed.toSorted((one) => (one.isConnected ? -1 : 1))) {
        const refused = await askRemote(remote).catch((error: Error) => {
          if (signal?.aborted) throw error;
          return error; // the next one may still have them
        });
        refusal ??= refused;
        if (missing.size === 0) return;
      }
      if (refusal) throw refusal;
      const other = remotes.find((remote) => !agreed.includes(remote));
      if (other) throw new LargeObjectsElsewhereError(other.url);
      if (without) throw new NoLargeObjectsError(hostOf(without), [...missing.values()]);
      const message = 'A large object this checkout holds is on no remote.';
      throw new RevisionPortError('MISSING_LARGE_OBJECT', message);
    },
  };
}

/** Whoever waits for a single object may have to wait for a batch that began before, so none takes for ever. */
const largestBatch = { objects: 256, bytes: 256 * 1024 * 1024 };

/** Leaves out what is fetched as soon one by one: a few objects, and those that fill a batch alone. */
function batchesOf(pointers: readonly LfsPointer[]): LfsPointer[][] {
  if (pointers.length <= fetchingLanes) return [];
  const batches: LfsPointer[][] = [];
  let bytes = 0;
  for (const pointer of pointers) {
    const batch = batches.at(-1);
    bytes += pointer.size;
    if (batch && batch.length < largestBatch.objects && bytes <= largestBatch.bytes) {
      batch.push(pointer);
    } else {
      batches.push([pointer]);
      bytes = pointer.size;
    }
  }
  return batches.filter(({ length }) => length > 1);
}

/** Git LFS prints nothing while an object arrives. But it tells a file, if there is one, how far it is. */
function openProgress() {
  const path = join(tmpdir(), `qiv-download-${randomUuid()}`);
  let size = 0;
  return {
    env: { GIT_LFS_PROGRESS: path },
    async hasGoneOn(): Promise<boolean> {
      const before = size;
      size = await stat(path).then(
        (now) => now.size,
        () => 0,
      );
      return size > before;
    },
    close: () => rm(path, { force: true }),
  };
}
