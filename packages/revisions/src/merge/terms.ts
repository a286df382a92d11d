// Reads a recorded conflict back: who wanted what, and what of it is still undecided.

import { RevisionPortError } from '../contract/errors.ts';
import type { RecordedConflict, RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { baseOfAskedMerge } from './asked-base.ts';
import { isSameItem, changesBetween } from './compare.ts';
import { readPartly, withContentsAt } from './deferred.ts';
import type { Sides } from './json.ts';
import type { ConflictLabels } from './markers.ts';
import { followRenames, renamesOf } from './renames.ts';
import { mergeRevisionTrees, type MergeConflict, type MergeOptions } from './trees.ts';

/** From where somebody looks at a conflict. */
export interface ConflictPerspective {
  /** The head of the branch that the conflict goes into. */
  readonly head?: string | undefined;
  /** Whether this computer recorded the conflict. */
  readonly recorder: boolean;
}

/**
 * The files that at least one side has changed since the base. All others are alike on both sides, so the trees leave them
 * out.
 */
export interface ConflictTerms {
  /** Empty where the sides have no history in common. What one side has renamed has its new name in all three. */
  readonly base: ImmutableRevisionTree;
  readonly ours: ImmutableRevisionTree;
  readonly theirs: ImmutableRevisionTree;
  /** The same files under the names that the revisions have. */
  readonly recorded: Sides<ImmutableRevisionTree>;
  readonly revisions: {
    readonly base?: string;
    readonly ours: string;
    readonly theirs: string;
  };
  readonly labels: ConflictLabels;
  /** Empty once the sides merge by themselves. */
  readonly conflicts: readonly MergeConflict[];
  readonly merged: ImmutableRevisionTree;
}

type TermsPort = Pick<
  RevisionPort,
  | 'conflicts'
  | 'diff'
  | 'divergence'
  | 'listTree'
  | 'log'
  | 'mergeBase'
  | 'readContents'
  | 'readRevision'
  | 'readTree'
  | 'renames'
>;

/**
 * Which revisions stand against each other. The branch may have moved on since the conflict was recorded, and may even have
 * one of the sides by now.
 */
export async function sidesOf(
  port: Pick<RevisionPort, 'divergence'>,
  { otherSide, recorderSide }: { readonly otherSide: string; readonly recorderSide: string },
  { head, recorder }: ConflictPerspective = { recorder: true },
): Promise<{ readonly mine: string; readonly theirs: string }> {
  if (head === undefined) return { mine: recorderSide, theirs: otherSide };
  const isContained = async (revisionId: string) =>
    revisionId === head || (await port.divergence({ head, base: revisionId })).behind === 0;
  if (!recorder) {
    return { mine: head, theirs: (await isContained(otherSide)) ? recorderSide : otherSide };
  }
  if (await isContained(recorderSide)) return { mine: head, theirs: otherSide };
  if (await isContained(otherSide)) return { mine: recorderSide, theirs: head };
  return { mine: recorderSide, theirs: otherSide };
}

/** Returns nothing for a revision that records no conflict. */
export async function readConflictTerms(
  port: TermsPort,
  revisionId: string,
  { perspective, ...options }: MergeOptions & { readonly perspective?: ConflictPerspective } = {},
): Promise<ConflictTerms | undefined> {
  const revision = await port.readRevision(revisionId);
  if (!revision) {
    throw new RevisionPortError(
      'UNKNOWN_REVISION',
      'This project no longer holds that conflicted revision.',
    );
  }
  const conflict = await port.conflicts(revisionId);
  const [otherSide, recorderSide] = revision.parents;
  if (!conflict || otherSide === undefined || recorderSide === undefined) return undefined;
  const { mine, theirs } = await sidesOf(port, { otherSide, recorderSide }, perspective);
  const base = await baseOfConflict(port, mine, theirs, conflict);
  const merge = await mergeRevisions(port, { base, ours: mine, theirs }, options);
  const { result, ...trees } = merge;
  return Object.freeze({
    ...trees,
    revisions: { ...(base !== undefined && { base }), ours: mine, theirs },
    labels: { ours: conflict.labels[0] ?? 'mine', theirs: conflict.labels[2] ?? 'theirs' },
    conflicts: result.status === 'conflicted' ? result.conflicts : [],
    merged: result.status === 'conflicted' ? result.merged : result.tree,
  });
}

/**
 * A merge that a person asked for may have begun earlier than others, and an edit with files that no branch had. Then the
 * conflict has the files of that base.
 */
async function baseOfConflict(
  port: TermsPort,
  ours: string,
  theirs: string,
  { trees }: RecordedConflict,
): Promise<string | undefined> {
  const isRecorded = async (revision: string | undefined) =>
    revision !== undefined && (await port.readRevision(revision))?.treeId === trees[1];
  const base = await port.mergeBase(ours, theirs);
  if (await isRecorded(base)) return base;
  const asked = await baseOfAskedMerge(port, ours, theirs);
  if (await isRecorded(asked)) return asked;
  for (const side of [ours, theirs]) {
    const before = (await port.readRevision(side))?.parents[0];
    if (await isRecorded(before)) return before;
  }
  return base;
}

/** Merges two revisions. Only the files are read that one of them changed. Without theirs, all files are gone there. */
export async function mergeRevisions(
  port: Pick<
    RevisionPort,
    'diff' | 'listTree' | 'readContents' | 'readRevision' | 'readTree' | 'renames'
  >,
  revisions: {
    readonly base?: string | undefined;
    readonly ours: string;
    readonly theirs: string | undefined;
  },
  options?: MergeOptions,
) {
  const { base, ours, theirs } = revisions;
  const changesTo = (to: string | undefined) => {
    if (to === undefined) return base === undefined ? [] : port.diff({ to: base });
    return port.diff({ ...(base !== undefined && { from: base }), to });
  };
  const [own, other] = await Promise.all([changesTo(ours), changesTo(theirs)]);
  const paths = [...new Set([...own, ...other].map(({ path }) => path))];
  const read = async (revision: string | undefined) =>
    revision === undefined ? new ImmutableRevisionTree() : readPartly(port, revision, paths);
  const [baseTree, ourTree, theirTree] = await Promise.all([base, ours, theirs].map(read));
  if (!ourTree || !theirTree) {
    throw new RevisionPortError(
      'UNKNOWN_REVISION',
      'This project no longer holds both sides of that conflict.',
    );
  }
  const recorded = {
    base: baseTree ?? new ImmutableRevisionTree(),
    ours: ourTree,
    theirs: theirTree,
  };
  const renamed =
    base === undefined || theirs === undefined
      ? recorded
      : followRenames(
          recorded,
          await renamesOf(port, { base, ours, theirs }, { ours: own, theirs: other }),
        );
  let trees = await withSidesAt(port, renamed, changedByBoth(renamed));
  const result = mergeRevisionTrees(trees.base, trees.ours, trees.theirs, options);
  if (result.status === 'conflicted') {
    // Whoever decides about a file wants to see it, also where only its mode or its place is in question.
    const conflicts = result.conflicts.map(({ path }) => path);
    trees = await withSidesAt(port, trees, conflicts);
  }
  return { ...trees, recorded, result };
}

/** Only these have to be read to be merged: of all others, one side is taken whole. */
function changedByBoth({ base, ours, theirs }: Sides<ImmutableRevisionTree>): string[] {
  return [...changesBetween(base, theirs).keys()].filter(
    (path) =>
      !isSameItem(base.item(path), ours.item(path)) &&
      !isSameItem(ours.item(path), theirs.item(path)),
  );
}

async function withSidesAt(
  port: Pick<RevisionPort, 'readContents'>,
  { base, ours, theirs }: Sides<ImmutableRevisionTree>,
  paths: readonly string[],
): Promise<Sides<ImmutableRevisionTree>> {
  return {
    base: await withContentsAt(port, base, paths),
    ours: await withContentsAt(port, ours, paths),
    theirs: await withContentsAt(port, theirs, paths),
  };
}
