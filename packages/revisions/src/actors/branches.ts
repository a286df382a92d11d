/*
 * Makes the effects that start, switch, rename, merge and discard branches, and previews a merge
 * without applying it. Ref updates carry the head that was read earlier, so a branch that moved
 * meanwhile makes the update fail instead of losing revisions. Switches and merges hand
 * `treeWrites` a `build` step, which works out the files, and a `publish` step, which moves the
 * head or the ref. Renames, discards and the publishing of a switch run in the `inOrder` queue of
 * the branch, so that looking where it lies and acting on that is one operation.
 */
import { CodedError, isAtOrBelow } from '@zorlen/core';
import type { MergePreview } from '../channel/requests.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { isBranchName } from '../history/branches.ts';
import { baseOfAskedMerge } from '../merge/asked-base.ts';
import { changesBetween, diffRevisionTrees } from '../merge/compare.ts';
import { mergeRevisions } from '../merge/terms.ts';
import type { MergeOptions } from '../merge/trees.ts';
import { placeOf } from '../saving/places.ts';
import type { BranchEffects } from '../workflows/effects.ts';
import { bringBranch, headHereOrInBackup } from './backup-branches.ts';
import { agentOn, type BranchPlaces } from './branch-places.ts';
import { assertNoMarkersLeft } from './conflict-markers.ts';
import type { Conflicts } from './conflicts.ts';
import type { Operations } from './operations.ts';
import { withBothSides } from './decided-bases.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';
import { changedMeanwhile, treeFrom, type TreeWrites } from './tree-writes.ts';

export interface BranchEffectsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'conflicts'
    | 'diff'
    | 'divergence'
    | 'gitOperation'
    | 'listRefs'
    | 'listRemotes'
    | 'listTree'
    | 'listWorktrees'
    | 'log'
    | 'mergeBase'
    | 'readHead'
    | 'readRef'
    | 'readRevision'
    | 'readContents'
    | 'readTree'
    | 'renames'
    | 'setHead'
    | 'updateRef'
    | 'writeRevision'
  >;
  readonly branchPlaces: Pick<
    BranchPlaces,
    'assertNotOpenElsewhere' | 'inOrder' | 'outwaitGit' | 'placeOn'
  >;
  readonly treeWrites: TreeWrites;
  readonly conflicts: Pick<Conflicts, 'listConflicts' | 'recordConflict'>;
  readonly operations: Operations;
  readonly identity: RevisionIdentity;
  readonly mergeOptions: MergeOptions;
}

export function createBranchEffects(options: BranchEffectsOptions): BranchEffects {
  const { port, branchPlaces, treeWrites, operations, conflicts } = options;

  // Throws instead of returning undefined, because `move` takes an undefined expected head to mean
  // that the branch must not exist yet.
  const headOf = async (branch: string): Promise<string> => {
    const head = await port.readRef(branch);
    if (head !== undefined) return head;
    throw new RevisionPortError('UNKNOWN_REVISION', `${branch} has no revision yet.`);
  };

  /** Git keeps branches as files, so none can be named like the folder of another. */
  const assertFree = async (name: string) => {
    if (!isBranchName(name)) {
      const message = `A branch can’t be called “${name}”. Use letters, digits, dashes and dots.`;
      throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
    }
    // With `feature/a` there, both `feature` and `feature/a/b` are refused, while `feature-b` is
    // free because the slash is compared too. A branch of the same name that appears after this
    // look is caught by `move`, which then expects no head.
    const taken = (await port.listRefs()).find(
      ({ name: one }) => one === name || one.startsWith(`${name}/`) || name.startsWith(`${one}/`),
    );
    // Names the branch that is in the way, which may be another than the one asked for.
    if (taken) throw existsAlready(taken.name);
  };

  /** A conflict knows its branch by the name. */
  const assertDecided = async (branch: string) => {
    // After a rename or a discard, the `into` of an open conflict would name a branch that is
    // gone.
    if (!(await conflicts.listConflicts()).some(({ into }) => into === branch)) return;
    const message = `Files of ${branch} wait for your decision. Decide about them first.`;
    throw new RevisionPortError('CHECKOUT_CONFLICT', message);
  };

  // Without `expectedHead` it creates the branch, without `head` it deletes it, and with both it
  // moves it. A refused update gives false and no error, so that each caller can first undo its
  // own steps and choose the message. Only updates that took place are recorded, and nobody waits
  // for that.
  const move = async (name: string, expectedHead: string | undefined, head?: string) => {
    const { status } = await port.updateRef({ name, expectedHead, head });
    if (status === 'updated') void operations.recordOperation(name, expectedHead, head);
    return status === 'updated';
  };

  /** The project folder may get the files of the branch, unless they lie elsewhere already. */
  const assertMayShow = async (branch: string) => {
    // This has to come first: the next call does more than assert, as it also removes a draft
    // checkout that was left behind for the branch.
    if ((await branchPlaces.placeOn(branch))?.kind === 'linked') throw agentOn(branch);
    await branchPlaces.assertNotOpenElsewhere(branch);
  };

  const merge = createMerge(options);

  // Where `bringBranch` yields no head, the branch needs a ref of its own, or `headOf` fails.
  const broughtHeadOf = async (branch: string): Promise<string> =>
    (await bringBranch(port, operations, branch)) ?? headOf(branch);

  return {
    async leaveDetachedHead({ branch }) {
      await assertFree(branch);
      // The head is read before the kind of operation, and both have to fit: a folder that is on a
      // branch again, or has no revision, ends in the error below.
      const { baseRevisionId: head } = await placeOf(port, liveCheckoutId);
      const isDetached = (await port.gitOperation())?.kind === 'detached';
      const revision = isDetached && head !== undefined && (await port.readRevision(head));
      if (!revision) {
        const message = 'Git has changed these files meanwhile. Look again at what they are now.';
        throw new RevisionPortError('CHECKOUT_CONFLICT', message);
      }
      // The ref is created before the head is set to it, so the head doesn't name a branch without
      // a revision. No files are written, since the new branch begins at the very revision that
      // was checked out.
      if (!(await move(branch, undefined, head))) throw existsAlready(branch);
      await port.setHead(branch);
      const { treeId } = revision.receipt;
      return { checkoutId: liveCheckoutId, revisionId: revision.id, treeId, branch };
    },

    async switchBranch({ checkoutId = liveCheckoutId, branch }, signal) {
      const head = await broughtHeadOf(branch);
      const place = await placeOf(port, checkoutId);
      // Only the project folder can change its branch; the folder of a linked checkout belongs to
      // one branch.
      if (place.kind !== 'live') {
        const message = 'The folder of a branch can’t move to another one.';
        throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
      }
      const { baseRevisionId: from } = place;
      // Git starts while these files are looked through, and answers sooner then.
      if (from !== undefined) void port.diff({ from, to: head }).catch(() => undefined);
      const { treeId } = await treeWrites.write({
        checkoutId,
        what: 'the switch',
        signal,
        async build({ place, tree }) {
          // Asked before any file is replaced, to fail early. The queue is free again while the
          // files are written, which is why `publish` has to ask once more.
          await branchPlaces.inOrder(branch, () => assertMayShow(branch));
          const files = await treeFrom(port, place.baseRevisionId, head, tree);
          return { tree: files, revisionId: head };
        },
        // `left` is the branch the folder was on. Where it was on none, the target stands in for
        // it, and then there is no second queue to enter.
        publish: ({ branch: left = branch }, movesSince) =>
          branchPlaces.inOrder(branch, async () => {
            await assertMayShow(branch); // an agent may have begun there while the files were replaced
            // The files were built from `head`. If the branch has moved since, they would look
            // like changes that take the newer revision back.
            if ((await port.readRef(branch)) !== head) throw changedMeanwhile('the switch');
            const leave = async () => {
              await port.setHead(branch, { isAlone: true }); // Git refuses a commit now that was begun before
              const [first] = await movesSince();
              // Say the folder goes from `a` at r1 to `b` at r2. A first move from r2 was begun on
              // `b` and may stay; one from r1 was begun on the old files, so the head goes back to
              // `a` and the switch fails.
              if (!first || first.from === head) return; // it has just begun there
              await port.setHead(left);
              throw changedMeanwhile('the switch');
            };
            // No agent begins on the branch that may have to come back.
            await (left === branch ? leave() : branchPlaces.inOrder(left, leave));
          }),
      });
      return { checkoutId, revisionId: head, treeId, branch };
    },

    renameBranch: ({ branch, name }) =>
      branchPlaces.inOrder(branch, async () => {
        const head = await headOf(branch);
        // A live place is no obstacle here, because the head of the project folder follows to the
        // new name.
        const place = await branchPlaces.placeOn(branch);
        if (place?.kind === 'linked') {
          const message = `${branch} has its own checkout, which is named by the branch.`;
          throw new RevisionPortError('BRANCH_RENAME_LINKED', message);
        }
        await branchPlaces.assertNotOpenElsewhere(branch);
        const tracked = await port.listRefs('refs/remotes');
        // `refs/remotes/origin/feature/x` without its first three parts is `feature/x`, which is
        // compared with the local name.
        if (tracked.some((ref) => ref.name.split('/').slice(3).join('/') === branch)) {
          throw new RevisionPortError('BRANCH_RENAME_PUSHED', `A remote already holds ${branch}.`);
        }
        await assertDecided(branch);
        await assertFree(name);
        // The new name is created before the old one is deleted, so the revision keeps a ref at
        // every step, and a failure here leaves the old branch as it was.
        if (!(await move(name, undefined, head))) {
          const message = `${name} was created while the branch was renamed.`;
          throw new RevisionPortError('CHECKOUT_CONFLICT', message);
        }
        // Moves the head only if it is on the old name, and tells whether it was. That makes it
        // harmless to call twice.
        const follow = async () => {
          const isHere = (await port.readHead())?.branch === branch;
          if (isHere) await port.setHead(name);
          return isHere;
        };
        const wasHere = await follow();
        // Deletes the old name only if it is still at `head`. Otherwise the steps are undone in
        // reverse: the head returns to the old name before the new one is deleted, so it never
        // points at a deleted branch.
        if (!(await move(branch, head))) {
          if (wasHere) await port.setHead(branch);
          await move(name, head);
          const message = `${branch} moved while it was being renamed. Try again.`;
          throw new RevisionPortError('CHECKOUT_CONFLICT', message);
        }
        await branchPlaces.outwaitGit(); // it may have come to the old name meanwhile
        // After a first successful `follow` the head is on the new name and the second call gives
        // false, so `wasHere` has to be kept.
        const isLive = (await follow()) || wasHere;
        return { branch: name, ...(isLive && { checkoutId: liveCheckoutId }) };
      }),

    async mergeBranch({ branch, into }, signal) {
      const theirs = await broughtHeadOf(branch);
      // Stands before the merge, so that a refusal leaves no revision and no recorded conflict.
      await assertNoMarkersLeft(port, { branch, ours: await headOf(into), theirs });
      return merge({ into, theirs, label: branch, isAsked: true, signal });
    },

    // Only the ref is made. The checkout stays on the branch it was on.
    async createBranch({ branch, checkoutId = liveCheckoutId }) {
      // The files were saved for it, maybe by somebody else, so nobody but the checkout knows the latest revision.
      const { baseRevisionId: from } = await placeOf(port, checkoutId);
      if (from === undefined) {
        const message = 'This project has nothing to branch from yet.';
        throw new CodedError('BRANCH_NEEDS_REVISION', message);
      }
      await assertFree(branch);
      if (!(await move(branch, undefined, from))) throw existsAlready(branch);
    },

    discardBranch: ({ branch }) =>
      branchPlaces.inOrder(branch, async () => {
        const head = await headOf(branch);
        const place = await branchPlaces.placeOn(branch);
        if (place?.kind === 'linked') throw agentOn(branch);
        if (place) {
          const message = `The files of ${branch} are open. Switch to another branch first.`;
          throw new RevisionPortError('CHECKOUT_CONFLICT', message);
        }
        await branchPlaces.assertNotOpenElsewhere(branch);
        await assertDecided(branch);
        // If Git has come to the branch while it was deleted, the ref is put back at `head`, and
        // the call ends in the same error as when the branch had moved.
        if (await move(branch, head)) {
          await branchPlaces.outwaitGit(); // it may have come to the branch meanwhile
          if (!(await branchPlaces.placeOn(branch))) return;
          await move(branch, undefined, head);
        }
        const message = `${branch} moved while it was being discarded. Try again.`;
        throw new RevisionPortError('CHECKOUT_CONFLICT', message);
      }),
  };
}

function existsAlready(branch: string): RevisionPortError {
  return new RevisionPortError(
    'CHECKOUT_CONFLICT',
    `${branch} is already a branch of this project.`,
  );
}

export interface MergeRequest {
  /** The branch that gets the changes. */
  readonly into: string;
  /**
   * The id of a revision and not a branch name, which is why `label` is needed for messages.
   */
  readonly theirs: string;
  /** What people call the other side, such as "origin/main". */
  readonly label: string;
  /** A person wants these changes here, also where an earlier merge of them was taken back. */
  readonly isAsked?: boolean;
  readonly signal?: AbortSignal;
}

/** Merges a revision into a branch, also into one that has no files of its own. */
export function createMerge({
  port,
  treeWrites,
  conflicts,
  operations,
  identity,
  mergeOptions,
}: BranchEffectsOptions) {
  return async (request: MergeRequest): Promise<MergeOutcome> => {
    const { into, theirs, label, isAsked = false, signal } = request;
    // Read once and used to the end: it is the side that is merged, the first parent, and the head
    // that the ref must still have in `publish`.
    const ours = await port.readRef(into);
    if (ours === undefined) {
      throw new RevisionPortError('UNKNOWN_REVISION', `${into} has no revision yet.`);
    }
    const base = await (isAsked
      ? baseOfAskedMerge(port, ours, theirs)
      : port.mergeBase(ours, theirs));
    // Their revision is already part of our history, so nothing is written.
    if (base === theirs) return { status: 'upToDate' };
    const common = await withBothSides({ port, identity, mergeOptions }, base);
    const sides = { base: common, ours, theirs };
    const { result, recorded } = await mergeRevisions(port, sides, mergeOptions);
    // A conflict is a result and no error. It is recorded for a later decision, and neither the
    // ref nor a file has changed by then.
    if (result.status === 'conflicted') {
      const paths = result.conflicts.map(({ path }) => path);
      const summary = `Merging ${label} needs your decision`;
      await conflicts.recordConflict({ into, ours, theirs, base, theirsLabel: label, summary });
      return { status: 'conflicted', paths };
    }

    // Taken as the difference from ours, and laid over the tree that `build` is given, so paths
    // the merge doesn't touch stay as they are there.
    const changes = changesBetween(recorded.ours, result.tree);
    // Where our branch has nothing of its own, it only moves on. But whoever asked for a merge may take it back and ask
    // again, so it has to be seen what came by it.
    const isMove = base === ours && !(isAsked && changes.size > 0);
    const provenance = await provenanceOf(identity, { trigger: 'merge', leaseIds: [] });
    const { revisionId, treeId = '' } = await treeWrites.advance({
      branch: into,
      head: ours,
      what: 'the merge',
      signal,
      async build(before) {
        const tree = before.with(changes);
        // With ours and base at r1 and theirs at r2, an unasked merge moves the branch to r2. An
        // asked one that changes files goes on below and writes a revision with the parents r1 and
        // r2.
        if (isMove) return { tree, revisionId: theirs };
        const summary = { generated: `Merged ${label}` };
        const parents = [ours, theirs];
        const { commitId } = await port.writeRevision({ tree, parents, provenance, summary });
        return { tree, revisionId: commitId };
      },
      async publish(merged) {
        // What comes from other devices is no change of the person's that "Undo" would have to stop at.
        if (isAsked && !isMove) {
          operations.noteMinted(merged, { kind: 'merge', actor: provenance.actor });
        }
        // Fails if the branch got another revision since `ours` was read, as the merged one would
        // leave that out.
        const moved = await port.updateRef({ name: into, expectedHead: ours, head: merged });
        if (moved.status !== 'updated') throw changedMeanwhile('the merge');
        void operations.recordOperation(into, ours, merged);
      },
    });
    return { status: 'merged', revisionId, treeId, before: ours };
  };
}

type MergeOutcome = Awaited<ReturnType<BranchEffects['mergeBranch']>>;

/** What a merge would change, without any of it. */
export async function previewMerge(
  { port, mergeOptions }: Pick<BranchEffectsOptions, 'port' | 'mergeOptions'>,
  branch: string,
  head: string | undefined,
): Promise<MergePreview> {
  // Also the answer where either side has no head, so "contained" here means that there is nothing
  // to merge.
  const nothing = { isContained: true, changes: [], conflicts: [] };
  const theirs = await headHereOrInBackup(port, branch);
  if (head === undefined || theirs === undefined) return nothing;
  // Finds the base as an asked merge does, since that is what the person would start from here.
  const base = await baseOfAskedMerge(port, head, theirs);
  if (base === theirs) return nothing;
  const revisions = { base, ours: head, theirs };
  const { recorded, result } = await mergeRevisions(port, revisions, mergeOptions);
  const original = recorded.ours;
  const isMerged = result.status === 'merged';
  const conflicts = isMerged ? [] : result.conflicts.map(({ path }) => path);
  // With conflicts there is still a partly merged tree, and the changes outside the conflicts are
  // shown from it.
  const modified = isMerged ? result.tree : result.merged;
  // A conflict at `docs` also hides a change of `docs/a.md`, so no path is listed both as decided
  // and as open.
  const isDecided = ({ path }: { readonly path: string }) =>
    !conflicts.some((conflict) => isAtOrBelow(path, conflict));
  const changes = diffRevisionTrees({ original, modified }).filter(isDecided);
  return { isContained: false, changes, conflicts };
}
