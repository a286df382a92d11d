// Before refs are pushed, the remote gets the large objects that they speak of.

import { LfsQuotaError, RevisionPortError } from '../contract/errors.ts';
import type { RevisionRemote } from '../contract/port.ts';
import type { LfsPointer } from '../contract/tree.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { mayBePointerSize } from '../large-objects/policy.ts';
import type { LargeObjectStore } from '../large-objects/store.ts';
import type { createLargeObjectTransfer } from './large-object-transfer.ts';
import { readObjects } from './object-batch.ts';
import type { OfferedRef } from './push-report.ts';
import { remoteRefusalOf } from './refusals.ts';
import { relayedRemote, type RemoteSession } from './relay.ts';
import { engineFailure, type GitStore, type RunOptions } from './store.ts';
import { hostOf } from './transport-values.ts';

export interface LargeObjectPushOptions {
  readonly store: GitStore;
  readonly largeObjects: Pick<LargeObjectStore, 'holds'>;
  readonly transfer: Pick<
    ReturnType<typeof createLargeObjectTransfer>,
    'fetchLargeObjectsByOid' | 'settings'
  >;
  readonly remote: RevisionRemote;
  readonly refs: readonly OfferedRef[];
  readonly session: RemoteSession;
  readonly signal?: AbortSignal | undefined;
}

/** How many of the refused files are named to the person. */
const refusedFileLimit = 20;

export async function pushLargeObjects(options: LargeObjectPushOptions): Promise<void> {
  const { store, largeObjects, transfer, remote, session, signal } = options;
  const pointers = await pointersAmong(options);
  if (pointers.size === 0) return;
  const missing: LfsPointer[] = [];
  for (const { pointer } of pointers.values()) {
    if (!(await largeObjects.holds(pointer))) missing.push(pointer);
  }
  if (missing.length > 0) {
    const from = (other: RevisionRemote) => other.name !== remote.name;
    // What no other remote has either, the destination may have already.
    await transfer.fetchLargeObjectsByOid(missing, { signal, from }).catch(() => undefined);
    signal?.throwIfAborted();
  }
  const input: string[] = [];
  for (const { pointer } of pointers.values()) {
    if (await largeObjects.holds(pointer)) input.push(`${pointer.oid}\n`);
  }
  if (input.length === 0) return;
  const { exitCode, stderr } = await store.run(
    [...transfer.settings, 'lfs', 'push', '--object-id', '--stdin', relayedRemote],
    { remote: session, input, ...(signal && { signal }) },
  );
  if (exitCode === 0) return;
  const bySize = [...pointers.values()].toSorted(
    (one, other) => other.pointer.size - one.pointer.size,
  );
  throw lfsTransferRefusal(
    stderr,
    hostOf(remote),
    bySize.map(({ path }) => path),
  );
}

/** The pointers in revisions that the remote lacks, by their oids. */
async function pointersAmong({ store, remote, refs, signal }: LargeObjectPushOptions) {
  const found = new Map<string, { readonly pointer: LfsPointer; readonly path: string }>();
  const options: RunOptions = signal ? { signal } : {};
  const listed = await store.output(
    [
      'rev-list',
      '--objects',
      ...refs.map(({ head }) => head),
      '--not',
      `--remotes=${remote.name}`,
      `--glob=refs/qiv/remotes/${remote.name}`,
      '--',
    ],
    options,
  );
  const paths = new Map<string, string>();
  for (const line of listed.toString().split('\n')) {
    const space = line.indexOf(' ');
    if (space > 0 && space < line.length - 1)
      paths.set(line.slice(0, space), line.slice(space + 1));
  }
  if (paths.size === 0) return found;
  const sizes = await store.output(
    ['cat-file', '--batch-check=%(objectname) %(objecttype) %(objectsize)'],
    {
      ...options,
      input: Array.from(paths.keys(), (id) => `${id}\n`),
    },
  );
  const small = sizes
    .toString()
    .split('\n')
    .map((line) => line.split(' '))
    .filter(([, type, size]) => type === 'blob' && mayBePointerSize(Number(size)));
  const blobs = await readObjects(
    store,
    small.map(([id]) => id!),
    'blob',
    options,
  );
  for (const [id, content] of blobs) {
    const pointer = readLfsPointer(content);
    if (pointer && pointer.size > 0) found.set(pointer.oid, { pointer, path: paths.get(id)! });
  }
  return found;
}

const fullStorage =
  /\b413\b|GIT_LFS_QUOTA_EXCEEDED|entity too large|storage quota|storage plan|no space left/i;

/** Whether the remote has no more room, by whatever it says. */
export function isStorageRefusal(text: string): boolean {
  return fullStorage.test(text);
}

export function lfsTransferRefusal(
  stderr: string,
  remote: string,
  paths: readonly string[],
): RevisionPortError {
  if (isStorageRefusal(stderr)) {
    // Git LFS prints its own structures where a server gives no message.
    const said = /batch response:([^&{}]*)$/im.exec(stderr)?.[1];
    const message = said?.replaceAll(/\[?GIT_LFS_QUOTA_EXCEEDED\]?:?/g, '').trim();
    return new LfsQuotaError(
      message || 'This project doesn’t fit in its backup.',
      paths.slice(0, refusedFileLimit),
    );
  }
  return (
    remoteRefusalOf(stderr, remote) ?? engineFailure('The remote could not be reached.', stderr)
  );
}
