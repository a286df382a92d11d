// Gives the backup of a project what it lacks, and takes what other devices have put there.

import { codeOf, messageOf } from '@zorlen/core';
import type { RewrittenBranch } from '../channel/status.ts';
import { FilesBusyError } from '../contract/errors.ts';
import type {
  FetchedRef,
  NamedHead,
  PushReport,
  RefPushOutcome,
  RevisionPort,
} from '../contract/port.ts';
import { isStorageRefusal } from '../git/refusals.ts';
import { branchOfRef } from '../git/refs.ts';
import { hostOf, isHostLocalRef, remoteTrackingRef } from '../git/transport-values.ts';
import { isReservedBranchName } from '../history/branches.ts';
import { numberOfVersionTag, versionTagName } from '../history/versions.ts';
import type { ControlRecord } from '../records/control-record.ts';
import { opsRefName, opsRefs } from '../records/operation-log.ts';
import type { SyncQueue, SyncQueueEntry } from '../records/sync-queue.ts';
import type { MovedCheckout, PushedRefs, SyncEffects } from '../workflows/effects.ts';
import type { LargeFilesLeft } from '../workflows/sync-failures.ts';
import type { createMerge } from './branches.ts';
import { chatRefs, type Chats } from './chats.ts';
import type { Conflicts } from './conflicts.ts';
import { createPushesAround, wordsOfDeclined } from './declined-branches.ts';
import { exportsRef, type Exports } from './exports.ts';
import { reasonOf } from './failures.ts';
import type { Operations } from './operations.ts';
import { createRewrites, type Judgement, type RewritesOptions } from './rewrites.ts';
import type { Transfers } from './transfers.ts';
import { changedMeanwhile, treeFrom, type TreeWrites } from './tree-writes.ts';
import { replacedRefs } from './yielding.ts';

export interface BackupOptions {
  readonly port: Pick<
    RevisionPort,
    | 'fetch'
    | 'listRefs'
    | 'listRemoteRefs'
    | 'listRemotes'
    | 'listTags'
    | 'listTree'
    | 'listWorktrees'
    | 'log'
    | 'mergeBase'
    | 'diff'
    | 'push'
    | 'readRef'
    | 'readRevision'
    | 'readTree'
    | 'takeVersions'
    | 'updateRef'
  >;
  readonly merge: ReturnType<typeof createMerge>;
  readonly conflicts: Pick<Conflicts, 'listConflicts'>;
  readonly operations: Pick<
    Operations,
    'allEntries' | 'devices' | 'recordOperation' | 'recordRewrite' | 'retire' | 'settled'
  >;
  readonly treeWrites: TreeWrites;
  readonly backedUp: RewritesOptions['backedUp'];
  readonly chats: Chats;
  readonly exports: Exports;
  readonly transfers: Transfers;
  /** What this computer is called. */
  readonly computer: string;
  /** What is still owed, for the next start. */
  readonly queue: ControlRecord<SyncQueue>;
  readonly warn: (message: string, error: unknown) => void;
}

export function createBackupEffects(options: BackupOptions): SyncEffects {
  const { port, merge, conflicts, operations, chats, exports, transfers } = options;
  const { computer, queue, treeWrites, warn } = options;
  const pushAround = createPushesAround(port);
  const rewrites = createRewrites(options);
  /** By branch, what is to take the place of which revision, as somebody has agreed on another computer. */
  const replacements = new Map<string, { readonly from: string; readonly to: string }>();
  /** The heads of records that ours contain. */
  const taken = new Map<string, string>();
  let listed: { readonly remote: string; readonly refs: readonly NamedHead[] } | undefined;

  /** The conflicts of other devices belong to those devices, so their branches are only copied. */
  const copyConflictLines = async (fetched: readonly FetchedRef[]) => {
    const { current } = await operations.devices();
    for (const { name, head } of fetched) {
      const branch = branchOfRef(name);
      if (branch === undefined || !isReservedBranchName(branch)) continue;
      if (branch.startsWith(`conflicts/${current}/`)) continue;
      const expectedHead = await port.readRef(name);
      if (expectedHead !== head) await port.updateRef({ name, expectedHead, head });
    }
  };

  const isBehind = async (branch: NamedHead, copy: string | undefined): Promise<boolean> =>
    copy !== undefined &&
    copy !== branch.head &&
    (await port.mergeBase(branch.head, copy)) !== copy;

  /** Our refs that the remote has otherwise or not at all. */
  const owedTo = async (remote: string, withRecords: boolean): Promise<OwedRefs> => {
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
    return { authored: owed.filter(isOurs), records: withRecords ? owed.filter(isRecord) : [] };
  };

  const placeNameOf = async (name: string): Promise<string> => {
    const remote = (await port.listRemotes()).find((one) => one.name === name);
    return remote ? hostOf(remote) : name;
  };

  const isOnlyFollowed = async (name: string): Promise<boolean> =>
    (await port.listRemotes()).find((one) => one.name === name)?.fetchOnly === true;

  /** What the branch had is kept beside it, for whoever looks for it with their own Git. */
  const replaceBranch = async (
    branch: string,
    { from, to }: { readonly from: string; readonly to: string },
    signal: AbortSignal,
  ) => {
    const { revisionId, treeId = '' } = await treeWrites.advance({
      branch,
      head: from,
      what: 'the change of another device',
      signal,
      build: async (before) => ({ tree: await treeFrom(port, from, to, before), revisionId: to }),
      async publish() {
        await port.updateRef({ name: `${replacedRefs}/${from}`, head: from });
        const { status } = await port.updateRef({ name: branch, expectedHead: from, head: to });
        if (status !== 'updated') throw changedMeanwhile('the change of another device');
        void operations.recordOperation(branch, from, to);
      },
    });
    return { status: 'merged', revisionId, treeId } as const;
  };

  /** Several versions of a file are one to a person. */
  const namesOf = async (
    name: string,
    files: PushReport['largeFilesLeft'],
  ): Promise<LargeFilesLeft> => {
    const paths = [...new Set(files.map(({ path }) => path))].toSorted();
    return { remote: await placeNameOf(name), paths, computer };
  };

  return {
    fetchRemote: ({ remote, isAsked, answers = [] }, signal) =>
      transfers.run(signal, async (signal) => {
        const refs = await port.listRemoteRefs(remote, { signal, isAsked });
        listed = { remote, refs };
        const { all: own } = await operations.devices();
        // By their logs one sees which computer has changed what.
        const isLogOfOther = (name: string) =>
          name.startsWith(`${opsRefs}/`) && !own.has(name.slice(opsRefs.length + 1));
        const wanted = refs
          .map(({ name }) => name)
          .filter((name) => isAuthored(name) || isLogOfOther(name));
        const fetched = await port.fetch({ remote, refs: wanted, advertised: refs, signal });
        await port.takeVersions(remote, fetched.refs);
        await copyConflictLines(fetched.refs);
        const copies = new Map(
          fetched.refs.map(({ name, head }) => [branchOfRef(name) ?? name, head]),
        );
        const branches = (await port.listRefs()).filter(({ name }) => !isReservedBranchName(name));
        const judgements = (await isOnlyFollowed(remote))
          ? new Map<string, Judgement>()
          : await rewrites.judge(remote, branches, copies, answers);
        const behind: string[] = [];
        const rewritten: RewrittenBranch[] = [];
        replacements.clear();
        for (const branch of branches) {
          const { name, head } = branch;
          const copy = copies.get(name);
          const judgement = judgements.get(name) ?? 'merge';
          if (typeof judgement === 'object') rewritten.push(judgement);
          else if (judgement === 'replaceHere') replacements.set(name, { from: head, to: copy! });
          const isToCome = judgement === 'merge' && (await isBehind(branch, copy));
          if (isToCome || judgement === 'replaceHere') behind.push(name);
        }
        return { behind, ...(rewritten.length > 0 && { rewritten }) };
      }),

    async followRemote({ remote, branches }, signal) {
      const moved: MovedCheckout[] = [];
      const merged: string[] = [];
      const alike: NamedHead[] = [];
      const conflicted: string[] = [];
      const held: string[] = [];
      const changed: string[] = [];
      const failed: { readonly branch: string; readonly reason: string }[] = [];
      const undecided = new Set((await conflicts.listConflicts()).map(({ into }) => into));
      for (const branch of branches) {
        const theirs = await port.readRef(`refs/remotes/${remote}/${branch}`);
        if (theirs === undefined) continue;
        if (undecided.has(branch)) {
          conflicted.push(branch);
          continue;
        }
        try {
          const replacement = replacements.get(branch);
          const isAsAgreed =
            replacement?.to === theirs && replacement.from === (await port.readRef(branch));
          const result = isAsAgreed
            ? await replaceBranch(branch, replacement, signal)
            : await merge({ into: branch, theirs, label: `${remote}/${branch}`, signal });
          if (result.status === 'conflicted') conflicted.push(branch);
          if (result.status !== 'merged') continue;
          merged.push(branch);
          alike.push({ name: branch, head: theirs });
          const place = (await port.listWorktrees()).find((one) => one.branch === branch);
          const { revisionId, treeId } = result;
          if (place) moved.push({ checkoutId: place.id, revisionId, treeId, branch });
        } catch (error) {
          if (codeOf(error) === 'LEASE_UNAVAILABLE') held.push(branch);
          else if (error instanceof FilesBusyError) changed.push(branch);
          else {
            signal.throwIfAborted();
            warn(`What another device has changed in ${branch} could not be taken over.`, error);
            failed.push({ branch, reason: reasonOf(error) });
          }
        }
      }
      await rewrites.note(remote, alike);
      return { moved, merged, conflicted, held, changed, failed };
    },

    takeRecords: ({ remote }, signal) =>
      transfers.run(signal, async (signal) => {
        if (listed?.remote !== remote) return { hasFailed: false };
        const advertised = listed.refs;
        const wanted = [
          ...((await chats.areShared()) ? [`${chatRefs}/`] : []),
          ...((await exports.areShared()) ? [exportsRef] : []),
        ];
        const refs = advertised
          .map(({ name }) => name)
          .filter((name) => wanted.some((prefix) => name.startsWith(prefix)));
        const fetched = await port.fetch({ remote, refs, advertised, signal });
        const own = new Map(
          (await port.listRefs('refs/qiv')).map(({ name, head }) => [name, head]),
        );
        let hasFailed = false;
        for (const ref of fetched.refs) {
          if (own.get(ref.name) === ref.head || taken.get(ref.name) === ref.head) continue;
          try {
            if (ref.name === exportsRef) await exports.take(ref, signal);
            else await chats.take(ref);
            taken.set(ref.name, ref.head);
          } catch (error) {
            hasFailed = true;
            warn(`What another device has shared could not be taken over: ${ref.name}.`, error);
          }
          signal.throwIfAborted();
        }
        return { hasFailed };
      }),

    async pushOwed({ remote, repositoryUrl, withRecords, left, isAsked }, signal) {
      await operations.settled(); // so that what the log tells of a save travels with it
      const isShared = withRecords && (await chats.areShared());
      if (isShared) await chats.recordAll();
      if (withRecords && (await exports.areShared())) {
        const copy = await port.readRef(remoteTrackingRef(remote, exportsRef));
        await exports
          .record(copy)
          .catch((error: unknown) => warn('Generated exports could not be recorded.', error));
      }
      const { authored, records } = await owedTo(remote, withRecords);
      const isLeft = ({ name }: NamedHead) => left.includes(branchOfRef(name) ?? '');
      const waiting = authored
        .filter(isLeft)
        .map((ref) => ({ ...ref, reason: 'It waits for your decision.' }));
      const rejected: OwedRef[] = [...waiting];
      let hasMoved = false;
      let refusal: PushedRefs['refusal'];
      let hasRecordsLeft = false;
      const declined: { readonly name: string; readonly reason: string }[] = [];
      // Each save adds a line to the log, and a push of its own would double the way. It can go along where the remote is
      // known to take it: some refuse everything for one ref that they don't know.
      const goesAlong = ({ name, expected }: (typeof records)[number]) =>
        name.startsWith(opsRefs) && expected !== undefined;
      const first = [...authored.filter((ref) => !isLeft(ref)), ...records.filter(goesAlong)];
      let largeFilesLeft: PushReport['largeFilesLeft'] = [];
      for (const group of [first, records.filter((ref) => !goesAlong(ref))]) {
        if (group.length === 0 && group !== first) continue; // there may be large files that are owed
        if (refusal) {
          const { reason } = refusal;
          rejected.push(...group.map((ref) => ({ ...ref, reason })));
          continue;
        }
        try {
          const refs = group.map(({ name, expected }) => ({
            name,
            expected,
            replaces: rewrites.mayReplace(branchOfRef(name) ?? '', expected),
          }));
          const pushed = await transfers.run(signal, (signal) =>
            pushAround({
              remote,
              refs,
              repositoryUrl,
              isAsked,
              signal,
            }),
          );
          ({ largeFilesLeft } = pushed);
          await rewrites.note(remote, pushed.refs.flatMap(branchThere));
          for (const outcome of pushed.refs) {
            if (outcome.status !== 'rejected') continue;
            const ref = group.find(({ name }) => name === outcome.name)!;
            const isLost = outcome.reason === 'leaseLost';
            // Only this device writes there. If it isn't as it left it, it goes on under another name.
            if (isLost && ref.name.startsWith(opsRefs)) await operations.retire(ref.name);
            hasMoved ||= isLost;
            const { reason } = outcome;
            rejected.push({ ...ref, reason: isLost ? changedThere : reason });
            // Some hosts take branches only. Then the project is backed up all the same.
            if (!isAuthored(ref.name)) hasRecordsLeft = true;
            else if (outcome.isDeclined) declined.push(outcome);
            else if (!isLost) refusal ??= { reason, code: codeOfRejection(reason) };
          }
        } catch (error) {
          const reason = messageOf(error);
          refusal = { reason, code: codeOf(error), error };
          rejected.push(...group.map((ref) => ({ ...ref, reason })));
        }
      }
      const entries = await keepOwed(queue, remote, rejected);
      const owed = entries.filter(({ ref }) => isAuthored(ref));
      return {
        owed,
        hasMoved,
        hasRecordsLeft,
        ...(declined.length > 0 && {
          declined: wordsOfDeclined(await placeNameOf(remote), declined),
        }),
        ...(largeFilesLeft.length > 0 && { largeFilesLeft: await namesOf(remote, largeFilesLeft) }),
        ...(refusal && { refusal }),
      };
    },
  };
}

function branchThere(outcome: RefPushOutcome): NamedHead[] {
  const name = branchOfRef(outcome.name);
  return outcome.status === 'rejected' || name === undefined ? [] : [{ name, head: outcome.head }];
}

function codeOfRejection(reason: string): string {
  return isStorageRefusal(reason) ? 'REMOTE_TOO_LARGE' : 'REMOTE_REJECTED';
}

const changedThere = 'Another device has changed it meanwhile.';

interface OwedRef extends NamedHead {
  readonly expected?: string | undefined;
  readonly reason: string;
}

interface OwedRefs {
  readonly authored: readonly Omit<OwedRef, 'reason'>[];
  readonly records: readonly Omit<OwedRef, 'reason'>[];
}

/** What people have written: branches and versions. */
function isAuthored(name: string): boolean {
  const tag = /^refs\/tags\/(.+)$/.exec(name)?.[1];
  return tag === undefined ? name.startsWith('refs/heads/') : numberOfVersionTag(tag) !== undefined;
}

/** Notes what the remote still lacks. What it lacked before keeps its time. */
async function keepOwed(
  queue: ControlRecord<SyncQueue>,
  remote: string,
  rejected: readonly OwedRef[],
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
