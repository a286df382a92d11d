// Before refs are pushed, the remote gets the large objects that they speak of.

import { LfsQuotaError, type RevisionPortError } from '../contract/errors.ts';
import type { LargeFile, RevisionRemote } from '../contract/port.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { mayBePointerSize } from '../large-objects/policy.ts';
import type { LargeObjectStore } from '../large-objects/store.ts';
import type { createLargeObjectTransfer } from './large-object-transfer.ts';
import { readObjects } from './object-batch.ts';
import type { OfferedRef } from './push-report.ts';
import { isStorageRefusal, lacksGitLfs, takesNoLargeFiles } from './refusals.ts';
import { relayedRemote, type RemoteSession } from './relay.ts';
import { outputAtRemote, remoteFailureOf, runAtRemote } from './remote-commands.ts';
import type { GitStore, RunOptions } from './store.ts';

export interface LargeObjectPushOptions {
  readonly store: GitStore;
  readonly largeObjects: Pick<LargeObjectStore, 'holds' | 'isEmpty'>;
  readonly listRemotes: () => Promise<RevisionRemote[]>;
  readonly transfer: Pick<
    ReturnType<typeof createLargeObjectTransfer>,
    'fetchLargeObjectsByOid' | 'settings'
  >;
  readonly remote: RevisionRemote;
  readonly refs: readonly OfferedRef[];
  /** Files that the remote hasn't taken before. */
  readonly owed?: readonly LargeFile[] | undefined;
  readonly session: RemoteSession;
  readonly signal?: AbortSignal | undefined;
}

/** How many of the refused files are named to the person. */
const refusedFileLimit = 20;

/** Returns the files that the remote lacks because it takes no large files at all, or because nothing here can send them. */
export async function pushLargeObjects(options: LargeObjectPushOptions): Promise<LargeFile[]> {
  const { store, largeObjects, transfer, remote, owed = [], session, signal } = options;
  if (await hasNone(options)) return [];
  const files = await largeFilesAmong(options);
  for (const file of owed) files.set(file.oid, file);
  if (files.size === 0) return [];
  const missing: LargeFile[] = [];
  for (const file of files.values()) {
    if (!(await largeObjects.holds(file))) missing.push(file);
  }
  if (missing.length > 0) {
    const from = (other: RevisionRemote) => other.name !== remote.name;
    // What no other remote has either, the destination may have already.
    await transfer.fetchLargeObjectsByOid(missing, { signal, from }).catch(() => undefined);
    signal?.throwIfAborted();
  }
  const held: LargeFile[] = [];
  for (const file of files.values()) if (await largeObjects.holds(file)) held.push(file);
  if (held.length === 0) return [];
  if (session.authorization !== undefined) await assertNotMoved(store, session, signal);
  const { exitCode, stderr } = await runAtRemote(
    store,
    [...transfer.settings, ...fewTries, 'lfs', 'push', '--object-id', '--stdin', relayedRemote],
    {
      remote: session,
      env: { GIT_LFS_FORCE_PROGRESS: '1' },
      input: held.map(({ oid }) => `${oid}\n`),
      ...(signal && { signal }),
    },
  );
  if (exitCode === 0) return [];
  const said = withoutProgress(stderr);
  if (takesNoLargeFiles(said) || lacksGitLfs(said)) return held;
  const bySize = held.toSorted((one, other) => other.size - one.size);
  throw lfsTransferRefusal(
    said,
    session,
    bySize.map(({ path }) => path),
  );
}

/** Git LFS follows wherever the host sends it on to. It takes no token along, but the files. */
async function assertNotMoved(
  store: GitStore,
  session: RemoteSession,
  signal: AbortSignal | undefined,
): Promise<void> {
  await outputAtRemote(store, ['ls-remote', '--', session.address.url, 'HEAD'], {
    remote: session,
    ...(signal && { signal }),
  });
}

/** Most projects have no large files, and needn't look for them with every save. */
async function hasNone({ largeObjects, listRemotes, remote }: LargeObjectPushOptions) {
  if (!(await largeObjects.isEmpty())) return false;
  return (await listRemotes()).every(({ name }) => name === remote.name); // no other could give any
}

/** A host without Git LFS would be asked for it six times in a row. */
const fewTries = ['-c', 'lfs.ssh.retries=1'];

function withoutProgress(stderr: string): string {
  const lines = stderr.split(/[\r\n]+/);
  return lines.filter((line) => !line.startsWith('Uploading LFS objects:')).join('\n');
}

/** The large files of revisions that the remote lacks, by their oids. */
async function largeFilesAmong({ store, remote, refs, signal }: LargeObjectPushOptions) {
  const found = new Map<string, LargeFile>();
  if (refs.length === 0) return found;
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
    if (pointer && pointer.size > 0) found.set(pointer.oid, { ...pointer, path: paths.get(id)! });
  }
  return found;
}

export function lfsTransferRefusal(
  stderr: string,
  session: Pick<RemoteSession, 'address'>,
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
  return remoteFailureOf(stderr, session);
}
