/*
 * Puts the files of a checkout back to an earlier state, or takes a revision back, in two steps.
 * planRestore settles what is to return and keeps it as a plan under an id; applyRestore takes
 * that plan and gives treeWrites three callbacks that build the files, record them as a revision
 * and move the branch. These share the place and the new revision, so build has to run before
 * record, and record before publish. The branch may move between the steps, so a head that a plan
 * depends on is compared again in build.
 */
import { CodedError, parentPathOf } from '@zorlen/core';
import {
  defaultParameterRecord,
  requireParameterRecord,
  serializeParameterRecord,
} from '@zorlen/parameters';
import { isIgnoreRules } from '../capture/ignored-paths.ts';
import { modelOfRecord } from '../channel/changed-files.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { readPartly, withContentsAt } from '../merge/deferred.ts';
import { mergeRevisions } from '../merge/terms.ts';
import { placeOf } from '../saving/places.ts';
import type { Recording } from '../saving/recording.ts';
import type { MovedCheckout, RestoreEffects } from '../workflows/effects.ts';
import { createHandles } from './handles.ts';
import type { Operations } from './operations.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';
import { rowOnLine } from './rows.ts';
import { summaryOf } from './titles.ts';
import { changedMeanwhile, treeFrom, type TreeWrites } from './tree-writes.ts';
import { changesOf, planUndo, type UndoOptions, type UndoPlan } from './undo.ts';

/**
 * In an undo, revisionId and undoes both name the revision taken back, and the changes come from
 * undo. In a restore, revisionId is the one whose files return.
 */
interface RestorePlan {
  readonly checkoutId: string;
  readonly revisionId: string;
  /** The revision that this takes back. */
  readonly undoes?: string | undefined;
  /**
   * Left out, any head is accepted. An undo leaves it out, since undo.head is compared instead.
   */
  readonly expectHead?: string | undefined;
  /** The only files that return. */
  readonly paths?: readonly string[] | undefined;
  readonly undo?: UndoPlan | undefined;
}

export interface RestoreEffectsOptions extends UndoOptions {
  readonly port: UndoOptions['port'] &
    Pick<
      RevisionPort,
      'describe' | 'ignoredWith' | 'listWorktrees' | 'updateRef' | 'writeRevision'
    >;
  readonly operations: Operations;
  readonly treeWrites: TreeWrites;
  readonly recording: Pick<Recording, 'recordable'>;
  readonly identity: RevisionIdentity;
}

/** Returns the files of a checkout to earlier ones, and its branch gets a revision of them. */
export function createRestoreEffects(options: RestoreEffectsOptions): RestoreEffects {
  const { port, operations, treeWrites, recording, identity } = options;
  const plans = createHandles<RestorePlan>('plan');

  // Writes the revision but leaves the branch where it is, which is for publish to change. The
  // present head becomes the parent, so a restore adds to the history; without a head, the
  // revision has no parents.
  const mint = async (
    { checkoutId, revisionId: restoredFrom, undoes, undo, paths }: RestorePlan,
    { branch = '', baseRevisionId: head }: CheckoutPlace,
    tree: ImmutableRevisionTree,
  ): Promise<MovedCheckout> => {
    const cut = { trigger: 'restore', leaseIds: [], restoredFrom, undoes, paths } as const;
    const provenance = await provenanceOf(identity, cut);
    const { commitId, treeId } = await port.writeRevision({
      tree,
      parents: head === undefined ? [] : [head],
      provenance,
      summary: await summaryOf(cut, (id) => rowOnLine(port, id, branch)),
    });
    const undone = undo?.undone ?? (undoes === undefined ? [] : [undoes]);
    operations.noteMinted(commitId, { kind: 'restore', undone, actor: provenance.actor });
    return { checkoutId, revisionId: commitId, treeId, branch };
  };

  return {
    async planRestore(input) {
      const { checkoutId } = input;
      const place = await placeOf(port, checkoutId);
      if (input.undo) {
        const undo = await planUndo(options, place, input.skip);
        const { revisionId, row } = undo;
        const plan = { checkoutId, revisionId, undoes: revisionId, undo };
        const revisionNumber = row?.revisionNumber;
        const planId = plans.put(checkoutId, plan);
        return { planId, revisionId, ...(revisionNumber !== undefined && { revisionNumber }) };
      }

      const { target, firstParent, expectHead, paths } = input;
      assertHead(place, expectHead);
      const asked = await port.readRevision(target);
      // With firstParent, the state before target is wanted: a target with the parents A and B
      // gives A, and one without parents gives nothing, which fails below like an empty target.
      const revisionId = firstParent ? asked?.parents[0] : target || undefined;
      if (revisionId === undefined) {
        const message = 'There is no revision to return these files to.';
        throw new RevisionPortError('UNKNOWN_REVISION', message);
      }
      // An unknown target without firstParent passes the check above and fails here. A parent's id
      // is known from its child alone, so the parent is looked up, too.
      if (!(await port.readRevision(revisionId))) {
        const message = `No recorded revision to restore: ${revisionId}`;
        throw new RevisionPortError('UNKNOWN_REVISION', message);
      }
      // To go back before merge M with the first parent A, the plan gets revisionId A and undoes
      // M. Asking for A while M is the expected head comes to the same.
      const undoes = firstParent ? target : expectHead;
      const planId = plans.put(checkoutId, { checkoutId, revisionId, undoes, expectHead, paths });
      const row = await rowOnLine(port, revisionId, place.branch);
      const revisionNumber = row?.revisionNumber;
      return { planId, revisionId, ...(revisionNumber !== undefined && { revisionNumber }) };
    },

    async applyRestore({ planId }, signal) {
      const plan = plans.take(planId);
      const { checkoutId, revisionId, undoes, expectHead, undo, paths } = plan;
      const what = undo ? 'the undo' : 'the restore';
      let from: CheckoutPlace | undefined;
      let moved: MovedCheckout | undefined;
      await treeWrites.write({
        checkoutId,
        what,
        signal,
        isAsked: paths !== undefined,
        async build({ place, tree }) {
          assertHead(place, expectHead);
          from = place;
          const { baseRevisionId: head } = place;
          if (undo && undo.head !== head) throw changedMeanwhile(what);
          // The order counts: with paths, undoes doesn't touch any other file. Where undoes or the
          // head is missing, there are no three sides to merge, so treeFrom goes straight to the
          // revision.
          const files = undo
            ? tree.with(undo.changes)
            : paths
              ? await withFilesOf(port, revisionId, paths, tree)
              : undoes !== undefined && head !== undefined
                ? await treeBefore(options, { undoes, revisionId, head }, tree)
                : await treeFrom(port, head, revisionId, tree);
          return { tree: (await recording.recordable(files, head)).tree };
        },
        async record(files) {
          moved = await mint(plan, from!, files);
          return moved.revisionId;
        },
        // With the files, so that nothing that others do right after is taken for a part of the restore.
        async publish() {
          if (!moved) return;
          const { branch, revisionId: head } = moved;
          const expectedHead = from?.baseRevisionId;
          // The expected head is the one that build saw and that became the parent, so a move in
          // between shows as another status and fails the restore.
          const { status } = await port.updateRef({ name: branch, expectedHead, head });
          if (status !== 'updated') throw changedMeanwhile(what);
          void operations.recordOperation(branch, expectedHead, head);
        },
      });
      return { moved };
    },
  };
}

/**
 * The files without what a revision changed. Edits after it stay, but not what only its ignore rules let into the
 * history.
 */
async function treeBefore(
  { port, mergeOptions }: Pick<RestoreEffectsOptions, 'port' | 'mergeOptions'>,
  { undoes, revisionId, head }: Record<'undoes' | 'revisionId' | 'head', string>,
  now: ImmutableRevisionTree,
): Promise<ImmutableRevisionTree> {
  if (undoes === head) return treeFrom(port, undoes, revisionId, now);
  // With the undone revision as the base, theirs is its change in reverse. If it set a value from
  // 1 to 2 and a later one added a file, base and ours have 2 and theirs has 1: the merge gives 1,
  // and the file stays.
  const sides = { base: undoes, ours: head, theirs: revisionId };
  const tree = now.with(changesOf(await mergeRevisions(port, sides, mergeOptions)));
  // These came into the history after the undone revision. If that one dropped *.log from the
  // ignore rules and a later one added a.log, tree has the old rules again, ignoredWith names
  // a.log, and the undefined value takes it out.
  const changes = await port.diff({ from: undoes, to: head });
  const added = changes.filter(({ kind, path }) => kind === 'added' && tree.item(path));
  if (added.length === 0) return tree;
  const rules = Array.from(tree.entries()).filter(({ path }) => isIgnoreRules(path));
  const ignored = await port.ignoredWith(
    new Map(rules.map(({ path, content }) => [path, content])),
    added.map(({ path }) => path),
  );
  return tree.with(new Map(ignored.map((path) => [path, undefined])));
}

/** The files as they are, with some as the revision has them. */
async function withFilesOf(
  port: Pick<RevisionPort, 'listTree' | 'readContents' | 'readRevision' | 'readTree'>,
  revisionId: string,
  paths: readonly string[],
  now: ImmutableRevisionTree,
): Promise<ImmutableRevisionTree> {
  const then = (await readPartly(port, revisionId, paths)) ?? new ImmutableRevisionTree();
  // Records that return along with their own model. It may have had none then, so these may be
  // missing; a record asked for alone must have existed.
  const besideModels = paths.filter((path) => paths.includes(modelOfRecord(path) ?? ''));
  const missing = paths.find((path) => !then.item(path) && !besideModels.includes(path));
  if (missing !== undefined) {
    throw new RevisionPortError('UNKNOWN_REVISION', `There was no ${missing} at that point.`);
  }
  for (const path of paths) assertFree(now, path);
  // Records that exist today are joined with today's values, not replaced. This needs the contents
  // of both sides, so they are fetched first.
  const joined = besideModels.filter((path) => now.has(path));
  const [before, today] = await Promise.all(
    [then, now].map((tree) => withContentsAt(port, tree, joined)),
  );
  const records = joined.map((path) => {
    const content = withValuesOf(before!.get(path), today!.get(path)!);
    return [path, { content }] as const;
  });
  // The joined records must come second, to lie over the old ones that the first step has just
  // set.
  return now.with(new Map(paths.map((path) => [path, then.item(path)]))).with(new Map(records));
}

/**
 * The saved values of a model, with the group in force that was so then, as it was then. Today's other groups may be for
 * other customers. Where nobody had saved a value yet, the record stays, or it would conflict with what other computers set.
 */
function withValuesOf(then: Uint8Array | undefined, now: Uint8Array): Uint8Array {
  const { activeGroup, groups } = then ? requireParameterRecord(then) : defaultParameterRecord;
  const today = requireParameterRecord(now).groups;
  // Later entries win. With a in force and a=1, b=2 then, and a=9, b=5, c=3 now, the result has a
  // in force and a=1, b=5, c=3.
  return serializeParameterRecord({
    activeGroup,
    groups: { ...groups, ...today, [activeGroup]: groups[activeGroup]! },
  });
}

/** Fails where a folder has the name of the file now, or a file that of a folder above it. */
function assertFree(tree: ImmutableRevisionTree, path: string): void {
  const inWay = (kind: string, name: string) => {
    const message = `There is a ${kind} called ${name} now. Rename it first.`;
    return new RevisionPortError('CHECKOUT_CONFLICT', message);
  };
  if (tree.folder(path)) throw inWay('folder', path);
  // For x/y/part.kcl it looks at x/y, then x, and stops at the root.
  for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
    if (tree.item(folder)) throw inWay('file', folder);
  }
}

function assertHead({ baseRevisionId }: CheckoutPlace, expected: string | undefined): void {
  if (expected === undefined || expected === baseRevisionId) return;
  const message = 'This branch has changed since that merge. Restore an earlier point instead.';
  throw new CodedError('MERGE_MOVED', message);
}
