import { codeOf, messageOf } from '@zorlen/core';
import type {
  NamedHead,
  PushReport,
  PushRequest,
  RefPushOutcome,
  RevisionPort,
} from '../contract/port.ts';
import { isStorageRefusal } from '../git/refusals.ts';
import { branchOfRef } from '../git/refs.ts';
import { hostOf, remoteTrackingRef } from '../git/transport-values.ts';
import type { ControlRecord } from '../records/control-record.ts';
import { opsRefName, opsRefs } from '../records/operation-log.ts';
import type { SyncQueue } from '../records/sync-queue.ts';
import type { PushedRefs, SyncEffects } from '../workflows/effects.ts';
import type { LargeFilesLeft } from '../workflows/sync-failures.ts';
import type { Chats } from './chats.ts';
import { createPushesAround, wordsOfDeclined } from './declined-branches.ts';
import { exportsRef, type Exports } from './exports.ts';
import type { Operations } from './operations.ts';
import {
  isAuthored,
  keepOwed,
  refsOwedTo,
  type OwedRef,
  type OwedRefsOptions,
  type RejectedRef,
} from './owed-refs.ts';
import type { Rewrites } from './rewrites.ts';
import type { Transfers } from './transfers.ts';

export interface OwedPushesOptions {
  readonly port: OwedRefsOptions['port'] &
    Pick<RevisionPort, 'largeFileKeepers' | 'listRemotes' | 'push' | 'readRef'>;
  readonly operations: Pick<Operations, 'devices' | 'retire' | 'settled'>;
  readonly chats: Pick<Chats, 'areShared' | 'recordAll'>;
  readonly exports: Pick<Exports, 'areShared' | 'record'>;
  readonly rewrites: Pick<Rewrites, 'mayReplace' | 'note'>;
  readonly transfers: Transfers;
  /** What this computer is called. */
  readonly computer: string;
  /** What is still owed, for the next start. */
  readonly queue: ControlRecord<SyncQueue>;
  readonly warn: (message: string, error: unknown) => void;
}

/** What has become of refs that were pushed together. */
interface PushedGroup {
  readonly rejected: readonly RejectedRef[];
  readonly declined: readonly Rejection[];
  readonly hasMoved: boolean;
  readonly hasTaken: boolean;
  readonly hasRecordsLeft: boolean;
  readonly refusal?: PushedRefs['refusal'];
  /** Absent where nobody could tell. */
  readonly largeFilesLeft?: PushReport['largeFilesLeft'];
}

type Rejection = Extract<RefPushOutcome, { readonly status: 'rejected' }>;

/** Gives a remote what it lacks, and notes what it doesn't take. */
export function createOwedPushes(options: OwedPushesOptions): SyncEffects['pushOwed'] {
  const { port, operations, chats, exports, rewrites, transfers, computer, queue, warn } = options;
  const pushAround = createPushesAround(port);

  /** Chats and exports are files until then. */
  const recordShared = async (remote: string): Promise<void> => {
    if (await chats.areShared()) await chats.recordAll();
    if (!(await exports.areShared())) return;
    const copy = await port.readRef(remoteTrackingRef(remote, exportsRef));
    await exports
      .record(copy)
      .catch((error: unknown) => warn('Generated exports could not be recorded.', error));
  };

  const pushTogether = async (
    owed: readonly OwedRef[],
    request: Omit<PushRequest, 'refs'>,
    signal: AbortSignal,
  ): Promise<PushedGroup> => {
    const refs = owed.map(({ name, expected }) => ({
      name,
      expected,
      replaces: rewrites.mayReplace(branchOfRef(name) ?? '', expected),
    }));
    const { refs: outcomes, largeFilesLeft } = await transfers.run(signal, (signal) =>
      pushAround({ ...request, refs, signal }),
    );
    await rewrites.note(request.remote, outcomes.flatMap(branchThere));
    const rejections = outcomes.filter((outcome) => outcome.status === 'rejected');
    for (const rejection of rejections) {
      // Only this device writes there. If it isn't as it left it, it goes on under another name.
      const [, device] = writtenByDevice.exec(rejection.name) ?? [];
      if (device && isLeaseLost(rejection)) await operations.retire(opsRefName(device));
    }
    const authored = rejections.filter(({ name }) => isAuthored(name));
    const refused = authored.find((one) => !one.isDeclined && !isLeaseLost(one));
    return {
      rejected: rejections.map((rejection) => ({
        ...owed.find(({ name }) => name === rejection.name)!,
        reason: isLeaseLost(rejection) ? changedThere : rejection.reason,
      })),
      declined: authored.filter(({ isDeclined }) => isDeclined),
      hasMoved: rejections.some(isLeaseLost),
      hasTaken: rejections.length < outcomes.length,
      // Some hosts take branches only. Then the project is backed up all the same.
      hasRecordsLeft: authored.length < rejections.length,
      ...(refused && {
        refusal: { reason: refused.reason, code: codeOfRejection(refused.reason) },
      }),
      largeFilesLeft,
    };
  };

  const placeNameOf = async (name: string): Promise<string> => {
    const remote = (await port.listRemotes()).find((one) => one.name === name);
    return remote ? hostOf(remote) : name;
  };

  /** Several versions of a file are one to a person. */
  const namesOf = async (
    name: string,
    files: PushReport['largeFilesLeft'],
  ): Promise<LargeFilesLeft> => {
    const paths = [...new Set(files.map(({ path }) => path))].toSorted();
    const { hasGitLfs } = await port.largeFileKeepers();
    return { remote: await placeNameOf(name), paths, computer, isUnsent: !hasGitLfs };
  };

  return async ({ remote, repositoryUrl, withRecords, left, isAsked }, signal) => {
    await operations.settled(); // so that what the log tells of a save travels with it
    if (withRecords) await recordShared(remote);
    const owed = await refsOwedTo(remote, options);
    const records = withRecords ? owed.records : [];
    const isLeft = ({ name }: NamedHead) => left.includes(branchOfRef(name) ?? '');
    const waiting = withReason(owed.authored.filter(isLeft), 'It waits for your decision.');

    const push = (refs: readonly OwedRef[]): Promise<PushedGroup> =>
      pushTogether(refs, { remote, repositoryUrl, isAsked }, signal).catch((error: unknown) =>
        notPushed(refs, { reason: messageOf(error), code: codeOf(error), error }),
      );
    // Each save adds a line to the log, and a push of its own would double the way. It can go along where the remote is
    // known to take it: some refuse everything for one ref that they don't know.
    const goesAlong = ({ name, expected }: OwedRef) =>
      name.startsWith(opsRefs) && expected !== undefined;
    const ready = owed.authored.filter((ref) => !isLeft(ref));
    const first = await push([...ready, ...records.filter(goesAlong)]); // without any, there may be large files that are owed
    const others = records.filter((ref) => !goesAlong(ref));
    const groups = [first];
    if (first.refusal) groups.push(notPushed(others, first.refusal));
    else if (others.length > 0) groups.push(await push(others));

    const rejected = groups.flatMap((group) => group.rejected);
    const entries = await keepOwed(queue, remote, [...waiting, ...rejected]);
    const declined = groups.flatMap((group) => group.declined);
    const { refusal } = groups.at(-1)!;
    const { largeFilesLeft = [] } = groups.findLast((group) => group.largeFilesLeft) ?? {};
    return {
      owed: entries.filter(({ ref }) => isAuthored(ref)),
      hasMoved: groups.some(({ hasMoved }) => hasMoved),
      hasTaken: groups.some(({ hasTaken }) => hasTaken),
      hasRecordsLeft: groups.some(({ hasRecordsLeft }) => hasRecordsLeft),
      ...(declined.length > 0 && {
        declined: wordsOfDeclined(await placeNameOf(remote), declined),
      }),
      ...(largeFilesLeft.length > 0 && { largeFilesLeft: await namesOf(remote, largeFilesLeft) }),
      ...(refusal && { refusal }),
    };
  };
}

function notPushed(
  refs: readonly OwedRef[],
  refusal: NonNullable<PushedRefs['refusal']>,
): PushedGroup {
  const rejected = withReason(refs, refusal.reason);
  return {
    rejected,
    declined: [],
    hasMoved: false,
    hasTaken: false,
    hasRecordsLeft: false,
    refusal,
  };
}

/** The log and the conflicts of a device. */
const writtenByDevice = /^refs\/(?:qiv\/ops|heads\/conflicts)\/([^/]+)/;

const changedThere = 'Another device has changed it meanwhile.';

function isLeaseLost({ reason }: Rejection): boolean {
  return reason === 'leaseLost';
}

function withReason(refs: readonly OwedRef[], reason: string): RejectedRef[] {
  return refs.map((ref) => ({ ...ref, reason }));
}

function branchThere(outcome: RefPushOutcome): NamedHead[] {
  const name = branchOfRef(outcome.name);
  return outcome.status === 'rejected' || name === undefined ? [] : [{ name, head: outcome.head }];
}

function codeOfRejection(reason: string): string {
  return isStorageRefusal(reason) ? 'REMOTE_TOO_LARGE' : 'REMOTE_REJECTED';
}
