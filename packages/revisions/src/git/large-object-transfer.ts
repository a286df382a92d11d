// Brings large objects from the remotes into the project's store. Git LFS moves the bytes, so no object lies in memory.

import { createHash } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mapInLanes, randomUuid } from '@zorlen/core';
import { LargeObjectsElsewhereError, RevisionPortError } from '../contract/errors.ts';
import type { FetchLargeObjectsOptions, RevisionRemote } from '../contract/port.ts';
import type { LfsPointer } from '../contract/tree.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';
import type { LargeObjectStore } from '../large-objects/store.ts';
import type { AuthorizationFor } from './environment.ts';
import { remoteRefusalOf, takesNoLargeFiles } from './refusals.ts';
import { runAtRemote } from './remote-commands.ts';
import { engineFailure, type GitStore, type StoreResult } from './store.ts';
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

/** What came of asking one remote for one object. */
type Verdict = 'done' | 'lacks' | RevisionPortError;

export function createLargeObjectTransfer(options: TransferOptions) {
  const { store, largeObjects, listRemotes, authorizationFor } = options;
  const underWay = new Map<string, Promise<Verdict>>();

  const fetchFrom = async (
    remote: RevisionRemote,
    pointer: LfsPointer,
    signal: AbortSignal | undefined,
  ): Promise<Verdict> => {
    const hash = createHash('sha256');
    let size = 0;
    const progress = openProgress();
    const result = await runAtRemote(store, [...settings, 'lfs', 'smudge'], {
      remote: { address: remote, authorization: await authorizationFor?.(remote) },
      env: progress.env,
      hasGoneOn: progress.hasGoneOn,
      input: [pointerFileOf(pointer)],
      ...(signal && { signal }),
      onOutput(piece) {
        hash.update(piece);
        size += piece.length;
      },
    }).finally(progress.close);
    if (result.exitCode !== 0) return transferVerdict(result, pointer.oid, remote);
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
      let refusal: RevisionPortError | undefined;
      const remotes = (await listRemotes()).filter(from);
      const agreed = remotes.filter((remote) => remote.isConnected || remote.givesLargeObjects);
      for (const remote of agreed.toSorted((one) => (one.isConnected ? -1 : 1))) {
        await mapInLanes([...missing.values()], fetchingLanes, async (pointer) => {
          signal?.throwIfAborted();
          const verdict = await fetchOnce(remote, pointer, signal);
          if (verdict === 'done') arrived(pointer);
          else if (verdict !== 'lacks') refusal ??= verdict;
        });
        if (missing.size === 0) return;
      }
      if (refusal) throw refusal;
      const other = remotes.find((remote) => !agreed.includes(remote));
      if (other) throw new LargeObjectsElsewhereError(other.url);
      const message = 'A large object this checkout holds is on no remote.';
      throw new RevisionPortError('MISSING_LARGE_OBJECT', message);
    },
  };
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

/** What Git LFS prints beside the reason. */
const chatter =
  /^(?:Downloading |Errors logged to |Use `git lfs logs last`|fetch: Fetching reference |error: failed to fetch some objects)/;

const absent = [
  /\[0\] remote missing object ([0-9a-f]{64})$/, // a folder
  /\[([0-9a-f]{64})\] Object does not exist[^[]*: \[404\]/, // a server
];

function foreignBytes(): RevisionPortError {
  const message = 'A large object arrived with bytes that are not its own.';
  return new RevisionPortError('ENGINE_FAILED', message);
}

function transferVerdict(
  { stderr }: Pick<StoreResult, 'stderr'>,
  oid: string,
  remote: RevisionRemote,
): Verdict {
  const said = stderr
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !chatter.test(line));
  const isAbsent = (line: string) => absent.some((form) => form.exec(line)?.[1] === oid);
  if (said.length > 0 && said.every(isAbsent)) return 'lacks';
  if (said.some((line) => /expected OID \w+, got /.test(line))) return foreignBytes();
  if (said.some((line) => line.includes("'lfs' is not a git command"))) {
    const message = 'This project’s large files need Git LFS, which is not on this computer.';
    return new RevisionPortError('ENGINE_UNAVAILABLE', message);
  }
  const refusal = remoteRefusalOf(stderr, hostOf(remote));
  if (refusal?.code === 'REMOTE_NOT_FOUND' && remote.provider === 'github') {
    const message =
      'GitHub did not find this repository for the connected account. Reconnect it in Qiv.';
    return new RevisionPortError('REMOTE_REAUTHORIZATION_REQUIRED', message, { cause: refusal });
  }
  if (takesNoLargeFiles(stderr)) return 'lacks';
  const message = 'The remote could not supply this project’s large objects.';
  return refusal ?? engineFailure(message, stderr);
}
