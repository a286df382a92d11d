// Gives the backup of a project what it lacks, and takes what other devices have put there.

import { codeOf } from '@zorlen/core';
import type { RewrittenBranch } from '../channel/status.ts';
import { FilesBusyError } from '../contract/errors.ts';
import type { FetchedRef, NamedHead, RevisionPort } from '../contract/port.ts';
import { branchOfRef } from '../git/refs.ts';
import { isReservedBranchName } from '../history/branches.ts';
import { opsRefs } from '../records/operation-log.ts';
import type { MovedCheckout, SyncEffects } from '../workflows/effects.ts';
import type { createMerge } from './branches.ts';
import { chatRefs, type Chats } from './chats.ts';
import type { Conflicts } from './conflicts.ts';
import { exportsRef, type Exports } from './exports.ts';
import { reasonOf } from './failures.ts';
import type { Operations } from './operations.ts';
import { createOwedPushes, type OwedPushesOptions } from './owed-pushes.ts';
import { isAuthored } from './owed-refs.ts';
import { createRewrites, type Judgement, type RewritesOptions } from './rewrites.ts';
import type { Transfers } from './transfers.ts';
import { changedMeanwhile, treeFrom, type TreeWrites } from './tree-writes.ts';
import { replacedRefs } from './yielding.ts';

/**
 * The same object is handed on to the rewrites and the owed pushes, so the port lists methods,
 * such as push and listTags, that the effects below don't call themselves. Dropping one because it
 * looks unused here can break those two.
 */
export interface BackupOptions extends Pick<OwedPushesOptions, 'computer' | 'queue'> {
  readonly port: Pick<
    RevisionPort,
    | 'fetch'
    | 'largeFileKeepers'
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
  readonly warn: (message: string, error: unknown) => void;
}

/**
 * The effects share state, so their order counts. fetchRemote lists the remote's refs and notes
 * the agreed replacements; followRemote then moves branches by those notes, and takeRecords
 * fetches from that list. All of it lives in memory: after a restart, both find nothing until
 * fetchRemote has run again.
 */
export function createBackupEffects(options: BackupOptions): SyncEffects {
  const { port, merge, conflicts, operations, chats, exports, transfers } = options;
  const { treeWrites, warn } = options;
  const rewrites = createRewrites(options);
  /** By branch, what is to take the place of which revision, as somebody has agreed on another computer. */
  const replacements = new Map<string, { readonly from: string; readonly to: string }>();
  /** The heads of records that ours contain. */
  const taken = new Map<string, string>();
  // Set by fetchRemote as soon as the remote has answered, so takeRecords can do without asking
  // for the list a second time. It holds one remote; listing another one replaces it.
  let listed: { readonly remote: string; readonly refs: readonly NamedHead[] } | undefined;

  /** The conflicts of other devices belong to those devices, so their branches are only copied. */
  const copyConflictLines = async (fetched: readonly FetchedRef[]) => {
    const own = (await operations.devices()).all;
    for (const { name, head } of fetched) {
      const branch = branchOfRef(name);
      // Refs that are no branches, such as logs, and people's ordinary branches are passed over.
      // The latter may hold work from here and go through a merge in followRemote.
      if (branch === undefined || !isReservedBranchName(branch)) continue;
      // A copy of the project's folder may have written there under our name. What waits here is still to be decided.
      if (own.has(branch.split('/')[1]!)) continue;
      const expectedHead = await port.readRef(name);
      if (expectedHead !== head) await port.updateRef({ name, expectedHead, head });
    }
  };

  // Asks whether the copy has revisions that the branch lacks. With a branch A-B-C and a copy at
  // B, the merge base is B, the copy itself, so nothing is to come. With a copy D made on B, the
  // base is still B but the copy is D, so the branch counts as behind, even though it has C of its
  // own.
  const isBehind = async (branch: NamedHead, copy: string | undefined): Promise<boolean> =>
    copy !== undefined &&
    copy !== branch.head &&
    (await port.mergeBase(branch.head, copy)) !== copy;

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
      // No new revision is made: the branch ends on the other device's own revision, so both
      // devices then have the same head. The tree is worked out from what differs between the two,
      // applied to what is there before.
      build: async (before) => ({ tree: await treeFrom(port, from, to, before), revisionId: to }),
      async publish() {
        // Kept before the branch moves, so the old revision has a name at every moment. The name
        // contains the revision's id, so a second attempt writes the same ref.
        await port.updateRef({ name: `${replacedRefs}/${from}`, head: from });
        // The agreement was about this one head. If the branch has moved on since, the update is
        // refused and the error leaves the newer work in place.
        const { status } = await port.updateRef({ name: branch, expectedHead: from, head: to });
        if (status !== 'updated') throw changedMeanwhile('the change of another device');
        void operations.recordOperation(branch, from, to);
      },
    });
    // Shaped like the result of a merge, so followRemote can treat both alike.
    return { status: 'merged', revisionId, treeId } as const;
  };

  return {
    fetchRemote: ({ remote, isAsked, answers = [] }, signal) =>
      transfers.run(signal, async (signal) => {
        const refs = await port.listRemoteRefs(remote, { signal, isAsked });
        listed = { remote, refs };
        // Logs that already exist here count as our own and aren't fetched as another computer's.
        const own = new Set((await port.listRefs(opsRefs)).map(({ name }) => name));
        // By their logs one sees which computer has changed what.
        const isLogOfOther = (name: string) => name.startsWith(`${opsRefs}/`) && !own.has(name);
        const wanted = refs
          .map(({ name }) => name)
          .filter((name) => isAuthored(name) || isLogOfOther(name));
        const fetched = await port.fetch({ remote, refs: wanted, advertised: refs, signal });
        await port.takeVersions(remote, fetched.refs);
        await copyConflictLines(fetched.refs);
        // Branches are found by their short name, as listRefs gives them below; other refs keep
        // their full one.
        const copies = new Map(
          fetched.refs.map(({ name, head }) => [branchOfRef(name) ?? name, head]),
        );
        const branches = (await port.listRefs()).filter(({ name }) => !isReservedBranchName(name));
        // With a remote that is only followed, nothing is judged, so each branch falls back to
        // 'merge' below.
        const judgements = (await isOnlyFollowed(remote))
          ? new Map<string, Judgement>()
          : await rewrites.judge(remote, branches, copies, answers);
        const behind: string[] = [];
        const rewritten: RewrittenBranch[] = [];
        // An agreement holds for one fetch. Left standing, an older one could replace a branch
        // that has since been judged otherwise.
        replacements.clear();
        for (const branch of branches) {
          const { name, head } = branch;
          const copy = copies.get(name);
          const judgement = judgements.get(name) ?? 'merge';
          // A judgement that is an object is reported as rewritten and stays out of the branches
          // that are behind, so it is neither merged nor replaced on the strength of this fetch.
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
      // A conflict of other computers is between their changes, and keeps nobody else from going on.
      const own = (await conflicts.listConflicts()).filter(({ foreign }) => !foreign);
      const undecided = new Set(own.map(({ into }) => into));
      for (const branch of branches) {
        const theirs = await port.readRef(`refs/remotes/${remote}/${branch}`);
        if (theirs === undefined) continue;
        if (undecided.has(branch)) {
          conflicted.push(branch);
          continue;
        }
        try {
          const replacement = replacements.get(branch);
          // Both ends must still be those agreed on. If either the branch here or the copy has
          // moved since the fetch, an ordinary merge is made instead.
          const isAsAgreed =
            replacement?.to === theirs && replacement.from === (await port.readRef(branch));
          const result = isAsAgreed
            ? await replaceBranch(branch, replacement, signal)
            : await merge({ into: branch, theirs, label: `${remote}/${branch}`, signal });
          if (result.status === 'conflicted') conflicted.push(branch);
          // Only a merged branch has moved; other results have no new revision to report for a
          // checkout.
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
            // A cancelled run ends here with its own error and isn't listed as a branch that
            // failed.
            signal.throwIfAborted();
            if ((await port.readRef(branch)) === undefined) continue; // deleted meanwhile
            warn(`What another device has changed in ${branch} could not be taken over.`, error);
            failed.push({ branch, reason: reasonOf(error) });
          }
        }
      }
      // Just the branches that took over the remote's head are noted, together with that head.
      await rewrites.note(remote, alike);
      return { moved, merged, conflicted, held, changed, failed };
    },

    takeRecords: ({ remote }, signal) =>
      transfers.run(signal, async (signal) => {
        // Without a list from this very remote there is nothing to fetch, which isn't a failure.
        if (listed?.remote !== remote) return { hasFailed: false };
        const advertised = listed.refs;
        // These are matched as prefixes. The slash keeps out refs whose names merely begin like
        // the chats' folder.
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
          // A record is skipped if our ref has the same head, or if this head was taken in before:
          // after a take, ours may have a head of its own that contains it.
          if (own.get(ref.name) === ref.head || taken.get(ref.name) === ref.head) continue;
          try {
            if (ref.name === exportsRef) await exports.take(ref, signal);
            else await chats.take(ref);
            // Noted only after success, so a record that failed is tried again next time.
            taken.set(ref.name, ref.head);
          } catch (error) {
            // One bad record doesn't keep the others from being taken; the caller learns of it by
            // the flag.
            hasFailed = true;
            warn(`What another device has shared could not be taken over: ${ref.name}.`, error);
          }
          // The catch above also swallows the error of a cancelled take, so the signal is asked
          // here, before the next record.
          signal.throwIfAborted();
        }
        return { hasFailed };
      }),

    pushOwed: createOwedPushes({ ...options, rewrites }),
  };
}
