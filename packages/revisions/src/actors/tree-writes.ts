// Replaces the files of checkouts with those of revisions. Nothing that isn't saved is ever replaced: whoever asks has the
// files saved first, and is refused when there is something new by then.

import { join } from 'node:path';
import { after, CodedError, parentPathOf } from '@zorlen/core';
import {
  orphanedTemporaryMilliseconds,
  sweepTemporarySiblings,
} from '@zorlen/filesystem/atomic-write';
import { projectIdentityPath, projectManifestPath } from '@zorlen/project';
import { FilesBusyError, RevisionPortError } from '../contract/errors.ts';
import type {
  CheckoutPlace,
  GitOperationInProgress,
  PersonsMove,
  RevisionPort,
} from '../contract/port.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { assertMaterializableRevisionTree, assertNothingRuns } from '../materialize/checks.ts';
import { presentFile } from '../materialize/deferred.ts';
import { prepareTarget, verifyPreparedProjectManifest } from '../materialize/manifest.ts';
import {
  materializeTree,
  repairTornCheckout,
  type CheckoutFolder,
  type EditKeeping,
} from '../materialize/materialize.ts';
import { changesBetween } from '../merge/compare.ts';
import { readPartly } from '../merge/deferred.ts';
import type { MergeOptions } from '../merge/trees.ts';
import type { Captures } from '../saving/captures.ts';
import type { EarlierFiles } from '../saving/earlier-files.ts';
import { inOwnRepositories, type OwnRepositories } from '../saving/own-repositories.ts';
import { placeOf, rootOf } from '../saving/places.ts';
import type { Recording } from '../saving/recording.ts';
import type { BranchPlaces } from './branch-places.ts';
import type { Conflicts } from './conflicts.ts';
import type { Fences, HeldFence } from './fences.ts';
import type { Leases } from './leases.ts';
import { ignoredAmong, type BroughtFiles } from './ignored-files.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';
import type { PutAwayRepositories } from './put-away-repositories.ts';
import type { Replacements } from './replacements.ts';

export interface TreeWritesOptions {
  readonly port: Pick<
    RevisionPort,
    | 'attributesBeside'
    | 'describe'
    | 'diff'
    | 'gitOperation'
    | 'headsSince'
    | 'ignoredWith'
    | 'listTree'
    | 'listWorktrees'
    | 'noteEarlierFiles'
    | 'readRevision'
    | 'readContents'
    | 'readTree'
    | 'updateRef'
    | 'writeRevision'
  >;
  readonly branchPlaces: Pick<
    BranchPlaces,
    'assertNotOpenElsewhere' | 'inOrder' | 'mayHaveCome' | 'outwaitGit' | 'placeOn'
  >;
  readonly captures: Captures;
  readonly earlierFiles: Pick<EarlierFiles, 'keep'>;
  readonly conflicts: Pick<Conflicts, 'recordInterruptedEdit'>;
  readonly ownRepositories: Pick<OwnRepositories, 'isLeft' | 'leave' | 'lyingIn'>;
  readonly putAwayRepositories: Pick<PutAwayRepositories, 'has' | 'note'>;
  readonly recording: Recording;
  readonly leases: Leases;
  readonly identity: RevisionIdentity;
  readonly mergeOptions: MergeOptions;
  readonly withFence: Fences;
  readonly folderOf: (place: Pick<CheckoutPlace, 'root'>) => CheckoutFolder;
  readonly replacements: Replacements;
}

/** The files of a checkout as they lie there now, which is also how its head has them. */
export interface SavedCheckout {
  readonly place: CheckoutPlace;
  readonly tree: ImmutableRevisionTree;
  readonly treeId: string;
}

/** What the person's own Git has done in the checkout since its files were looked at. */
type MovesSince = () => Promise<readonly PersonsMove[]>;

export interface TreeWrite {
  readonly checkoutId: string;
  readonly build: (saved: SavedCheckout) => Promise<{
    readonly tree: ImmutableRevisionTree;
    /** The revision that has exactly these files, if there is one. */
    readonly revisionId?: string | undefined;
  }>;
  /** Makes a revision of the files that are to lie there, unless they do already. */
  readonly record?: (files: ImmutableRevisionTree) => Promise<string>;
  /** Moves the branch or the checkout, once the files are in place. */
  readonly publish?: (place: CheckoutPlace, movesSince: MovesSince) => Promise<void>;
  /** What was being prepared, for the person whose new edits are in its way. */
  readonly what: string;
  readonly signal?: AbortSignal | undefined;
  /** The folder is to become another project. Otherwise it stays the one that it is, whatever it gets. */
  readonly isOtherProject?: boolean;
  /** The person has named each of the files. */
  readonly isAsked?: boolean;
  /** What others have taken out of the history, and rules leave out, stays in the folder. */
  readonly isMerge?: boolean;
}

export interface BranchAdvance extends Pick<TreeWrite, 'what' | 'signal'> {
  readonly branch: string;
  readonly head: string;
  readonly build: (
    before: ImmutableRevisionTree,
  ) => Promise<{ readonly tree: ImmutableRevisionTree; readonly revisionId: string }>;
  readonly publish: (revisionId: string) => Promise<void>;
}

interface AdvancedBranch {
  readonly revisionId: string;
  readonly treeId?: string;
}

export type TreeWrites = ReturnType<typeof createTreeWrites>;

/** Removes what a process of ours has left beside these files that was killed while it wrote them. */
async function sweepBeside({ root }: CheckoutPlace, paths: readonly string[]): Promise<void> {
  const folders = new Set(paths.map((path) => join(root, parentPathOf(path))));
  const sweep = async () => {
    for (const folder of folders) await sweepTemporarySiblings(folder);
  };
  await sweep();
  after(orphanedTemporaryMilliseconds, () => void sweep()); // some may be too fresh to be told from others
}

/** Branches get folders and lose them while others change them. */
const longestChase = 5; // folders

export function createTreeWrites(options: TreeWritesOptions) {
  const { port, branchPlaces, captures, conflicts, recording, leases, identity } = options;
  const { mergeOptions, withFence, folderOf, ownRepositories, putAwayRepositories } = options;
  const { replacements } = options;

  const brought: BroughtFiles = new Map();

  /** For edits of files that are put back. */
  const keepingFor = ({ branch, baseRevisionId: head }: CheckoutPlace): EditKeeping => ({
    mergeOptions,
    async keepEdit(edit) {
      if (branch === undefined || head === undefined) return false;
      await conflicts.recordInterruptedEdit(branch, head, edit);
      return true;
    },
  });

  /**
   * Whoever has the fence calls it before looking at the files: what was left half done isn't the person's work. What another
   * copy is doing just then is left to it, and "operationAt" tells of it.
   */
  const repair = async (_fence: HeldFence, place: CheckoutPlace): Promise<void> => {
    const record = replacements.recordOf(place.id);
    if (!(await record.read())) return;
    await replacements.whileAlone(
      place.id,
      () => putBackTorn(place, record),
      () => undefined,
    );
  };

  const putBackTorn = async (
    place: CheckoutPlace,
    record: ReturnType<Replacements['recordOf']>,
  ): Promise<void> => {
    const { branch, baseRevisionId: head } = place;
    const replaced = await repairTornCheckout({
      port,
      record,
      folder: folderOf(place),
      place: { branch, head },
      withLineEnds: recording.withLineEnds,
      leftAlone: (paths) => inOwnRepositories(place.root, paths),
      ...keepingFor(place),
    });
    if (replaced) await sweepBeside(place, replaced);
  };

  /** What keeps the files from being saved or replaced: the person's own Git, or another copy that replaces them. */
  const operationAt = async (place: CheckoutPlace): Promise<GitOperationInProgress | undefined> => {
    const since = await replacements.elsewhereSince(place.id);
    return since === undefined ? port.gitOperation(rootOf(place)) : { kind: 'locked', since };
  };

  const savedFilesOf = async (place: CheckoutPlace, what: string): Promise<SavedCheckout> => {
    const waitFor = await operationAt(place);
    if (waitFor) throw underWay(waitFor.kind);
    await assertNoAgentIn(place); // or its unsaved files would be told of in its place
    const head = place.baseRevisionId;
    const tree = await captures.capture(place);
    const { treeId } = await recording.recordable(tree, head);
    const recorded = head === undefined ? undefined : await port.readRevision(head);
    const isSaved = recorded ? recorded.treeId === treeId : tree.size === 0;
    if (!isSaved) throw changedMeanwhile(what);
    await assertNoAgentIn(place); // another copy may have let one begin
    return { place, tree, treeId };
  };

  const assertNoAgentIn = async (place: CheckoutPlace) => {
    if ((await leases.readLeases()).some(({ checkoutId }) => checkoutId === place.id)) {
      throw new CodedError('LEASE_UNAVAILABLE', 'An agent is working in this project’s files.');
    }
  };

  /**
   * Fails where Git has taken the folder elsewhere since its files were looked at, or is about to, and where another copy has
   * let an agent begin there.
   */
  const assertUnmoved = async (place: CheckoutPlace, what: string) => {
    const now = await placeOf(port, place.id);
    const isMoved = now.branch !== place.branch || now.baseRevisionId !== place.baseRevisionId;
    if (isMoved || (await operationAt(place))) throw changedMeanwhile(what);
    await assertNoAgentIn(place);
  };

  /** In a terminal, Git may have taken the folder to another revision while its files were being replaced. */
  const filesAfterGit = async (
    place: CheckoutPlace,
    movesSince: MovesSince,
    before: ImmutableRevisionTree,
  ): Promise<ImmutableRevisionTree | undefined> => {
    await branchPlaces.outwaitGit(rootOf(place));
    const { branch, baseRevisionId: from } = place;
    const { branch: branchNow, baseRevisionId: to } = await placeOf(port, place.id);
    if (to === undefined || to === from) return undefined;
    const moves = await movesSince();
    const hasCommitted = branchNow === branch && moves.some(({ isCommit }) => isCommit);
    if (!hasCommitted) return treeFrom(port, from, to, before);
    // The commit may have what was being put in place, as if the person had written that.
    let files = before;
    for (const move of moves) {
      if (!move.isCommit) files = await treeFrom(port, move.from, move.to, files);
    }
    return files;
  };

  const aloneWithFence = <Result>(
    checkoutId: string,
    operation: (fence: HeldFence) => Promise<Result>,
  ): Promise<Result> =>
    withFence(checkoutId, (fence) =>
      replacements.whileAlone(
        checkoutId,
        () => operation(fence),
        () => {
          throw underWay('locked');
        },
      ),
    );

  /** A revision that no branch has, for the record alone. */
  const snapshotOf = async (tree: ImmutableRevisionTree, parents: readonly string[]) => {
    const provenance = await provenanceOf(identity, { trigger: 'restore', leaseIds: [] });
    const summary = { generated: 'Files that were being replaced' };
    return (await port.writeRevision({ tree, parents, provenance, summary })).commitId;
  };

  const treeWrites = {
    repair,
    operationAt,

    /** Runs the operation while all files of the checkout are saved, and nobody writes them. */
    whileSaved: (checkoutId: string, what: string, operation: () => Promise<void>) =>
      withFence(checkoutId, async (fence) => {
        const place = await placeOf(port, checkoutId);
        await repair(fence, place);
        await savedFilesOf(place, what);
        await operation();
        captures.forget(checkoutId);
      }),

    /**
     * Looks at what lies there, refuses or notes what it has to, replaces the files, and only then has `publish` move the
     * branch or the checkout. If this process is killed before that, the branch stands where it stood, and the next process
     * puts the files back by the record of the replacement. Returns the tree that was wanted, and the paths that changed.
     */
    write: ({ checkoutId, build, record, publish, what, signal, ...kind }: TreeWrite) =>
      aloneWithFence(checkoutId, async (fence) => {
        const { isOtherProject = false, isMerge = false, isAsked = false } = kind;
        const place = await placeOf(port, checkoutId);
        // Asked before the files are looked at, or what the person's own Git does meanwhile would go unnoticed.
        const { position } = await port.headsSince(Infinity, rootOf(place));
        const movesSince = async () =>
          (await port.headsSince(position, rootOf(place))).personsMoves;
        const folder = folderOf(place);
        void folder.writer.changeFilesChecked([]); // it gets ready while the files are looked through
        // What a killed process has half replaced is put back first, or it would be taken for the person's work.
        await repair(fence, place);
        // Fails where something isn't saved yet. Whatever differs from these files later on is newer work.
        const saved = await savedFilesOf(place, what);
        const built = await build(saved);
        const wanted = isOtherProject ? built.tree : prepareTarget(place.projectId, built.tree);
        const paths = [...changesBetween(saved.tree, wanted).keys()];
        // Libraries with a Git of their own keep their files. At a merge, what others have changed there has to arrive, or the
        // next save would take it back.
        const apart =
          isMerge || isAsked || isOtherProject
            ? new Set<string>()
            : inOwnRepositories(place.root, paths);
        for (const path of paths) if (ownRepositories.isLeft(checkoutId, path)) apart.add(path);
        if (isAsked && apart.size > 0) throw inLibrary([...apart][0]!);
        const target =
          record && apart.size > 0
            ? wanted.with(new Map(Array.from(apart, (path) => [path, saved.tree.item(path)])))
            : wanted;
        const exact = target === built.tree ? built.revisionId : undefined;
        // What can't or mustn't lie there is refused before the first file changes.
        const { ignoreCase } = await port.describe();
        assertMaterializableRevisionTree(target, { present: saved.tree, ignoreCase });
        const namesIn = async (path: string) =>
          (await folder.writer.readdirEntries?.(path).catch(() => [])) ?? [];
        await assertNothingRuns(target, namesIn, putAwayRepositories.has);
        signal?.throwIfAborted();
        const changes = changesBetween(saved.tree, target);
        if (changes.size === 0) {
          await assertUnmoved(place, what); // "verify" asks it otherwise
          await publish?.(place, movesSince);
          return { treeId: saved.treeId, paths: [] };
        }

        // Folders from which Git would run something never arrive from elsewhere. Those that lie here are noted before they go,
        // so that they may come back.
        await putAwayRepositories.note(saved.tree, changes.keys(), namesIn);
        const look = { port, captures, folder, saved, target, isMerge, isOtherProject, brought };
        const ignored = await ignoredAmong(changes, look);
        const files = { checkoutId, head: place.baseRevisionId, tree: saved.tree };
        const kept = await options.earlierFiles.keep(files, target);
        const landing = await recording.withLineEnds(kept, changes.keys());
        // Before the head changes, or the next save would take the files of these libraries for edits.
        if (!record) await ownRepositories.leave(checkoutId, saved.tree, apart);
        const staying = new Map(Array.from(apart, (path) => [path, landing.item(path)]));

        const { branch, baseRevisionId: head } = place;
        const parents = head === undefined ? [] : [head];
        const before = saved.tree.with(ignored).with(staying);
        const changed = await materializeTree({
          folder,
          port,
          ...keepingFor(place),
          record: replacements.recordOf(checkoutId),
          // After a kill, the files are put back from these revisions, so they are in the store before the first one changes.
          replacement: {
            branch,
            head,
            before: head ?? (await snapshotOf(new ImmutableRevisionTree(), [])),
            target: (await record?.(target)) ?? exact ?? (await snapshotOf(target, parents)),
          },
          before,
          beforeNow: () => filesAfterGit(place, movesSince, before),
          target: landing,
          async verify() {
            await assertUnmoved(place, what); // others went on while the files were replaced
            const [bytes, identityBytes] = await Promise.all(
              [projectManifestPath, projectIdentityPath].map(async (path) => {
                const file = (changes.has(path) ? landing : saved.tree).file(path);
                if (!file?.lineEnds) return file?.content;
                return (await presentFile(folder.writer, path, file)).content;
              }),
            );
            if (!bytes || !identityBytes) return;
            await verifyPreparedProjectManifest(folder.writer, { bytes, identityBytes }, signal);
          },
          publish: publish && (() => publish(place, movesSince)),
          signal,
        });
        if (kept !== target) {
          const files = Array.from(kept.entries()).filter(({ onDisk }) => onDisk);
          const names = files.map(({ path }) => path);
          // Without this note, a "git commit --all" would take the new versions back.
          await port.noteEarlierFiles(rootOf(place), names);
          // This look notes that the bytes of these files are still to come, and nothing else does.
          await captures.capture(await placeOf(port, checkoutId));
        }
        const { treeId } = exact
          ? (await port.readRevision(exact))!
          : await recording.recordable(target, head);
        return { treeId, paths: changed };
      }),

    /**
     * Takes a branch from its head to the revision that is built from its files, together with the files of its checkout if
     * it has one. Returns that revision, and the tree that its checkout has then.
     */
    async advance(advance: BranchAdvance) {
      for (let tries = 1; ; tries += 1) {
        const place = await branchPlaces.placeOn(advance.branch);
        try {
          return place ? await advanceWithFiles(place, advance) : await advanceAlone(advance);
        } catch (error) {
          const now = await branchPlaces.placeOn(advance.branch);
          if (tries === longestChase || now?.id === place?.id) throw error;
        }
      }
    },
  };

  const advanceAlone = ({ branch, head, build, publish, what }: BranchAdvance) =>
    branchPlaces.inOrder(branch, async (): Promise<AdvancedBranch> => {
      if (await branchPlaces.mayHaveCome(branch)) throw changedMeanwhile(what);
      await branchPlaces.assertNotOpenElsewhere(branch);
      const before = await readPartly(port, head);
      const { revisionId } = await build(before!);
      await publish(revisionId);
      if (await branchPlaces.mayHaveCome(branch)) {
        await port.updateRef({ name: branch, expectedHead: revisionId, head });
        throw changedMeanwhile(what);
      }
      return { revisionId };
    });

  const advanceWithFiles = async (
    { id: checkoutId }: CheckoutPlace,
    { branch, head, build, publish, what, signal }: BranchAdvance,
  ): Promise<AdvancedBranch> => {
    let revisionId = '';
    const { treeId } = await treeWrites.write({
      checkoutId,
      what,
      signal,
      isMerge: true,
      async build({ place, tree }) {
        // A branch that was just begun has the same head.
        const isElsewhere = place.branch !== branch || place.baseRevisionId !== head;
        if (isElsewhere) throw changedMeanwhile(what);
        const built = await build(tree);
        ({ revisionId } = built);
        return built;
      },
      publish: () => publish(revisionId),
    });
    return { revisionId, treeId };
  };

  return treeWrites;
}

export function changedMeanwhile(what: string): FilesBusyError {
  return new FilesBusyError(`These files changed while ${what} was being prepared. Try again.`);
}

function inLibrary(path: string): RevisionPortError {
  const message = `${path} belongs to a folder with a Git of its own, which has other files here.`;
  return new RevisionPortError('CHECKOUT_CONFLICT', message);
}

const obstacles: Readonly<Record<string, string>> = {
  locked: 'Another program is working in this project’s repository. Try again in a moment.',
  detached: 'These files are on no branch. Begin one first.',
  sparse: 'Only a part of the files is checked out. Run “git sparse-checkout disable” first.',
};

function underWay(kind: string): RevisionPortError {
  const message =
    obstacles[kind] ??
    'A merge or rebase of your own Git is under way here. Finish or abort it first.';
  return new RevisionPortError('CHECKOUT_CONFLICT', message);
}

/** The files with all that changed between two revisions changed in them too. */
export async function treeFrom(
  port: Pick<RevisionPort, 'diff' | 'listTree' | 'readRevision' | 'readTree'>,
  from: string | undefined,
  to: string,
  prior: ImmutableRevisionTree,
): Promise<ImmutableRevisionTree> {
  const changes = await port.diff(from === undefined ? { to } : { from, to });
  const paths = changes.filter(({ kind }) => kind !== 'deleted').map(({ path }) => path);
  const tree = await readPartly(port, to, paths);
  if (!tree || !paths.every((path) => tree.item(path))) {
    throw new RevisionPortError('UNKNOWN_REVISION', `The store holds no tree for ${to}.`);
  }
  return prior.with(new Map(changes.map(({ path }) => [path, tree.item(path)])));
}
