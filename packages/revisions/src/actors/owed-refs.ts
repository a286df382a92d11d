// What a remote still lacks of a project.

import type { NamedHead, RevisionPort } from '../contract/port.ts';
import { branchOfRef } from '../git/refs.ts';
import { isHostLocalRef, remoteTrackingRef } from '../git/transport-values.ts';
import { isReservedBranchName } from '../history/branches.ts';
import { numberOfVersionTag, versionTagName } from '../history/versions.ts';
import type { ControlRecord } from '../records/control-record.ts';
import { opsRefName } from '../records/operation-log.ts';
import type { SyncQueue, SyncQueueEntry } from '../records/sync-queue.ts';
import { chatRefs } from './chats.ts';
import { exportsRef } from './exports.ts';
import type { Operations } from './operations.ts';

export interface OwedRef extends NamedHead {
  /** What the remote is known to have there. */
  readonly expected?: string | undefined;
}

export interface RejectedRef extends OwedRef {
  readonly reason: string;
}

export interface OwedRefs {
  /** Branches and versions. */
  readonly authored: readonly OwedRef[];
  /** Chats, exports and the log of this computer. */
  readonly records: readonly OwedRef[];
}

/** What people have written: branches and versions. */
export function isAuthored(name: string): boolean {
  const tag = /^refs\/tags\/(.+)$/.exec(name)?.[1];
  return tag === undefined ? name.startsWith('refs/heads/') : numberOfVersionTag(tag) !== undefined;
}

export interface OwedRefsOptions {
  readonly port: Pick<RevisionPort, 'listRefs' | 'listTags'>;
  readonly operations: Pick<Operations, 'devices'>;
}

/** Our refs that the remote has otherwise or not at all. */
export async function refsOwedTo(
  remote: string,
  { port, operations }: OwedRefsOptions,
): Promise<OwedRefs> {
  const all = await port.listRefs('refs/');
  const heads = new Map(all.map(({ name, head }) => [name, head]));
  const { current } = await operations.devices();
  const owed = all.flatMap((ref) => {
    const expected = heads.get(remoteTrackingRef(remote, ref.name));
    return expected === ref.head || isHostLocalRef(ref.name) ? [] : [{ ...ref, expected }];
  });
  // Other programs call their tags alike, and each has to be read to know.
  const isNumbered = owed.some(({ name }) => name.startsWith('refs/tags/') && isAuthored(name));
  const versions = (isNumbered ? await port.listTags() : []).map(
    ({ number }) => `refs/tags/${versionTagName(number)}`,
  );
  const isOurs = ({ name }: NamedHead) => {
    const branch = branchOfRef(name);
    if (branch === undefined) return versions.includes(name);
    return !isReservedBranchName(branch) || branch.startsWith(`conflicts/${current}/`);
  };
  const isRecord = ({ name }: NamedHead) =>
    name.startsWith(`${chatRefs}/`) || name === exportsRef || name === opsRefName(current);
  return { authored: owed.filter(isOurs), records: owed.filter(isRecord) };
}

/** Notes what the remote still lacks. What it lacked before keeps its time. */
export async function keepOwed(
  queue: ControlRecord<SyncQueue>,
  remote: string,
  rejected: readonly RejectedRef[],
): Promise<SyncQueueEntry[]> {
  const { entries } = await queue.read();
  const owed = rejected.map(({ name, head, expected, reason }): SyncQueueEntry => {
    const known = entries.find((entry) => entry.ref === name && entry.remote === remote);
    return {
      ref: name,
      remote,
      head,
      ...(expected !== undefined && { expected }),
      reason,
      recordedAt: known?.recordedAt ?? Date.now(),
    };
  });
  const others = entries.filter((entry) => entry.remote !== remote);
  const next = { version: 1, entries: [...others, ...owed] } as const;
  if (JSON.stringify(next.entries) !== JSON.stringify(entries)) await queue.write(next);
  return owed;
}
