// What a person decides about a conflict, file by file, until all of it makes one revision.

import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type TreeItem } from '../contract/tree.ts';
import { checkoutIdOfBranch } from '../git/checkouts.ts';
import { changesBetween, isSameItem } from '../merge/compare.ts';
import { renderConflictMarkers } from '../merge/markers.ts';
import type { ConflictTerms } from '../merge/terms.ts';
import { mergeRevisionTrees, type MergeConflict, type MergeOptions } from '../merge/trees.ts';
import type { ConflictSide, ResolutionEffects } from '../workflows/effects.ts';
import { bringBranch, headHereOrInBackup } from './backup-branches.ts';
import { decidingBranches, hasMarkers } from './conflict-markers.ts';
import type { Conflicts } from './conflicts.ts';
import type { Operations } from './operations.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';
import { savedSidesOf } from './saved-sides.ts';
import type { TreeWrites } from './tree-writes.ts';

/**
 * One decision about one path. `content` matters only when `side` is 'editor', and `settle` does
 * not look at it otherwise. `seen` is kept so that `assertSeen` can tell whether a side has moved
 * on between choosing and finishing.
 */
interface Choice {
  readonly side: ConflictSide;
  readonly content?: Uint8Array | undefined;
  /** What both sides had when the person chose. */
  readonly seen: Readonly<Record<'ours' | 'theirs', TreeItem | undefined>>;
}

export interface ResolutionEffectsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'describe'
    | 'listRemotes'
    | 'listWorktrees'
    | 'readRef'
    | 'readRevision'
    | 'readContents'
    | 'readTree'
    | 'updateRef'
    | 'writeRevision'
  >;
  readonly conflicts: Conflicts;
  readonly treeWrites: TreeWrites;
  readonly operations: Operations;
  readonly identity: RevisionIdentity;
  readonly mergeOptions: MergeOptions;
  /** What this computer is called. */
  readonly computer: string;
}

export function createResolutionEffects(options: ResolutionEffectsOptions): ResolutionEffects {
  const { port, conflicts, treeWrites, operations, identity, mergeOptions } = options;
  // Choices by the conflict's revision id, then by path. They live in memory only, and are dropped
  // once `finishResolution` has advanced the branch.
  const decided = new Map<string, Map<string, Choice>>();

  // Keeps choices to paths that the conflict has right now, as `settle` walks only those.
  const conflictAt = (terms: ConflictTerms, path: string): MergeConflict => {
    const conflict = terms.conflicts.find((one) => one.path === path);
    if (conflict) return conflict;
    throw refused(`${path} is not one of this conflict's files.`);
  };

  /** An earlier conflict would count as decided too, and the changes in it would be lost. */
  const assertFirst = async (revisionId: string) => {
    // An earlier conflict would be the third parent. A revision that cannot be read, has fewer
    // parents, or has a third one without a conflict entry passes.
    const earlier = (await port.readRevision(revisionId))?.parents[2];
    if (earlier === undefined || !(await conflicts.entryOf(earlier))) return;
    throw refused('An earlier conflict on this branch waits too. Decide that one first.');
  };

  return {
    async loadConflict({ revisionId }) {
      const entry = await conflicts.entryOf(revisionId);
      const terms = await conflicts.conflictTermsOf(revisionId);
      const { labels, conflicts: open } = terms;
      // Without an entry there is no branch to name and no computers, but the labels and paths are
      // still given.
      return {
        ...(entry && { branch: entry.into }),
        labels: [labels.ours, labels.theirs],
        computers: entry && (await savedSidesOf(options, entry.into, terms)),
        paths: open.map((conflict) => ({
          path: conflict.path,
          openable: conflict.type === 'text',
          ...(conflict.type === 'parameters' && { keys: conflict.pointers }),
        })),
      };
    },

    async chooseSide({ revisionId, path, side, content }) {
      const terms = await conflicts.conflictTermsOf(revisionId);
      const conflict = conflictAt(terms, path);
      // Only missing content is refused. Empty content goes through, since a person may well
      // decide that the file ends up empty.
      if (side === 'editor' && content === undefined) {
        throw refused(`No resolved text arrived for ${path}.`);
      }
      // The editor's result is stored as one file at exactly this path, which cannot stand for a
      // folder and what is below it.
      if (side === 'editor' && conflict.type === 'file-directory') {
        throw refused(`${path} is a file on one side and a folder on the other. Keep one side.`);
      }
      if (side === 'editor' && conflict.type === 'link') {
        throw refused(`${path} is a link or a submodule. Keep one side.`);
      }
      // Markers count as undecided only if neither side had any of its own. A guide to merging
      // that shows such lines as an example could otherwise never be saved from the editor.
      if (
        side === 'editor' &&
        hasMarkers(Buffer.from(content!)) &&
        !textsAt(terms, path).some(hasMarkers)
      ) {
        throw refused(`Both versions still stand between conflict markers in ${path}.`);
      }
      const choices = decided.getOrInsertComputed(revisionId, () => new Map<string, Choice>());
      // Choosing again for the same path replaces the earlier choice along with what was seen,
      // which is how a person gets past a refusal by `assertSeen`.
      choices.set(path, {
        side,
        ...(content !== undefined && { content: Buffer.from(content) }),
        seen: { ours: terms.ours.item(path), theirs: terms.theirs.item(path) },
      });
    },

    async openConflict({ revisionId, path }) {
      const terms = await conflicts.conflictTermsOf(revisionId);
      // `text` is there only for a text conflict that could be rendered with markers. A side that
      // lacks the file comes back as an empty string.
      const { type } = conflictAt(terms, path);
      const { base, ours, theirs, labels } = terms;
      const sides = { base: base.get(path), ours: ours.get(path), theirs: theirs.get(path) };
      const text = type === 'text' ? renderConflictMarkers({ ...sides, labels }) : undefined;
      const textOf = (content?: Uint8Array) => Buffer.from(content ?? []).toString();
      return {
        path,
        ...(text !== undefined && { text }),
        ours: textOf(sides.ours),
        theirs: textOf(sides.theirs),
      };
    },

    // Puts both sides on a branch of their own, markers included, and leaves the conflict's branch
    // where it is. Everything that can refuse comes before the revision is written.
    async prepareResolution({ revisionId }) {
      const entry = await conflicts.entryOf(revisionId);
      if (!entry) throw refused('That revision records no conflict to resolve.');
      await assertFirst(revisionId);
      const terms = await conflicts.conflictTermsOf(revisionId);
      const { into } = entry;
      const { objectFormat } = await port.describe();
      // The name follows from the branch and the conflict alone, so that a second call finds the
      // first one's work. With `into` as 'feature/login' and an id starting 'a1b2c3d4e5', the part
      // after the prefix is 'feature-login-a1b2c3d4'.
      const branch = `${decidingBranches}${into.replaceAll('/', '-')}-${revisionId.slice(0, ID_DIGITS)}`;
      const prepared = {
        checkoutId: checkoutIdOfBranch(objectFormat, branch),
        branch,
        paths: terms.conflicts.map(({ path }) => path),
      };
      // A branch that exists is returned untouched, as writing it anew would discard what has been
      // edited there.
      if ((await port.readRef(branch)) !== undefined) return prepared;
      const head = await headHereOrInBackup(port, into);
      const before = head === undefined ? undefined : await port.readTree(head, stored);
      if (head === undefined || !before) throw refused(`${into} has no revision yet.`);
      const both = bothSidesOf(terms, mergeOptions);
      // Only what differs between the branch's recorded side and the joined files is put on the
      // tree read from the head. All else stays as the head has it.
      const current = filesAt(head, terms, into);
      const { commitId } = await port.writeRevision({
        tree: before.with(changesBetween(current, both)),
        parents: [head, revisionId], // so that the conflict is decided once this is merged
        provenance: await provenanceOf(identity, { trigger: 'merge', leaseIds: [] }),
        summary: { generated: `Both sides of ${prepared.paths.join(', ')}` },
      });
      // `undefined` stands where `finishResolution` passes the old head, because this branch has
      // none yet.
      await conflicts.publishMerge(branch, undefined, commitId);
      return prepared;
    },

    // Turns the choices into one revision on the conflict's own branch. The checks and `settle`
    // run before `advance`, so a missing or outdated choice is refused before that revision is
    // written.
    async finishResolution({ revisionId }, signal) {
      const entry = await conflicts.entryOf(revisionId);
      if (!entry) throw refused('That revision records no conflict to resolve.');
      await assertFirst(revisionId);
      const terms = await conflicts.conflictTermsOf(revisionId);
      const { into } = entry;
      const head = await bringBranch(port, operations, into);
      if (head === undefined) throw refused(`${into} has no revision yet.`);
      const current = filesAt(head, terms, into);
      // Without choices, `settle` refuses at the first path in conflict. If no path is in conflict
      // any more, it goes through without them.
      const choices = decided.get(revisionId) ?? new Map<string, Choice>();
      const settled = settle(terms, choices, mergeOptions);
      const changes = changesBetween(current, settled);
      const provenance = await provenanceOf(identity, { trigger: 'merge', leaseIds: [] });
      await treeWrites.advance({
        branch: into,
        head,
        what: 'the decision',
        signal,
        async build(before) {
          const tree = before.with(changes);
          const summary = {
            generated: `Decided between ${terms.labels.ours} and ${terms.labels.theirs}`,
          };
          // The branch's head comes first, so the branch's own history stays the first-parent
          // line. The conflict as second parent ties the decision to it.
          const parents = [head, revisionId];
          const { commitId } = await port.writeRevision({ tree, parents, provenance, summary });
          return { tree, revisionId: commitId };
        },
        async publish(resolved) {
          // The revision is noted before the branch moves to it. The operation is recorded only
          // after the move has succeeded, and nobody waits for that.
          operations.noteMinted(resolved, { kind: 'merge', actor: provenance.actor });
          await conflicts.publishMerge(into, head, resolved);
          void operations.recordOperation(into, head, resolved);
        },
      });
      // Reached only when `advance` did not throw. After a failure the choices are still there,
      // and finishing can be tried again.
      decided.delete(revisionId);
    },
  };
}

const stored = { largeObjects: 'local' } as const;

/** The files of the side that the branch has. On any other revision, the decision would take out what nobody saw. */
function filesAt(
  head: string,
  { revisions, recorded }: ConflictTerms,
  into: string,
): ImmutableRevisionTree {
  // The branch may stand on either side. With sides A and B, head B gives the files recorded for
  // B, while a later head C is refused.
  if (head === revisions.ours) return recorded.ours;
  if (head === revisions.theirs) return recorded.theirs;
  throw refused(`${into} has neither side of this conflict any more.`);
}

/** Enough of a revision's id to tell conflicts apart. */
const ID_DIGITS = 8;

/**
 * Texts with markers around what is undecided. Our values count where both have changed them. All other files are ours, or
 * theirs where we have deleted them.
 */
function bothSidesOf(terms: ConflictTerms, options: MergeOptions): ImmutableRevisionTree {
  const { base, ours, theirs, labels } = terms;
  // Fills in for files that get no markers: it has the changes of both sides, with ours where they
  // meet.
  const joined = joinedFor('ours', terms, options);
  const files = new Map<string, TreeItem | undefined>();
  for (const { path, type } of terms.conflicts) {
    const sides = { base: base.get(path), ours: ours.get(path), theirs: theirs.get(path) };
    const text = type === 'text' ? renderConflictMarkers({ ...sides, labels }) : undefined;
    // The mode is ours, then theirs if we lack the file, then that of a plain file that is not
    // executable.
    const mode = ours.mode(path) ?? theirs.mode(path) ?? '100644';
    if (text !== undefined) files.set(path, { content: Buffer.from(text), mode });
    else {
      // Also taken for a text that could not be rendered with markers. Items come from one side
      // only, ours if it has any at or below the path, so a file and a folder of the same name
      // never end up together. The joined version wins over the plain item where there is one.
      const kept = itemsAt(ours, path);
      for (const [below, item] of kept.length > 0 ? kept : itemsAt(theirs, path)) {
        files.set(below, joined.item(below) ?? item);
      }
    }
  }
  // Files without a conflict come from the merge as it is, and only the paths set above are
  // replaced.
  return terms.merged.with(files);
}

/** Files, links and all else at the path and below it. */
function itemsAt(tree: ImmutableRevisionTree, path: string): [path: string, item: TreeItem][] {
  const files = Array.from(tree.entries(path), (file): [string, TreeItem] => [file.path, file]);
  return [...files, ...tree.others(path)];
}

function textsAt({ ours, theirs }: ConflictTerms, path: string) {
  return [ours.get(path), theirs.get(path)];
}

/** The files of both sides with every conflict decided. */
function settle(
  terms: ConflictTerms,
  choices: ReadonlyMap<string, Choice>,
  options: MergeOptions,
): ImmutableRevisionTree {
  const files = new Map<string, TreeItem | undefined>();
  const joined = {
    ours: joinedFor('ours', terms, options),
    theirs: joinedFor('theirs', terms, options),
  };
  // Goes by the conflicts as they are now. A path that came into conflict after the person chose
  // is refused as undecided, and a choice for a path that no longer conflicts is ignored.
  for (const { path } of terms.conflicts) {
    const choice = choices.get(path);
    if (!choice) throw refused(`${path} is not decided yet.`);
    assertSeen(terms, path, choice);
    const { side, content } = choice;
    if (side === 'editor') {
      const mode = terms.ours.mode(path) ?? terms.theirs.mode(path) ?? '100644';
      files.set(path, { content: content!, mode });
      continue;
    }
    // What is a file on one side may be a folder on the other.
    for (const tree of [terms.ours, terms.theirs]) {
      // Walks both sides so that what only the other side has is set to undefined and goes away.
      // If ours has the file `a` and theirs has `a/b`, choosing theirs clears `a` and sets `a/b`.
      for (const [below] of itemsAt(tree, path)) {
        // The joined file comes first, so that changes of the other side that do not clash are
        // kept. What can only be taken whole is missing there and comes from the side itself.
        files.set(below, joined[side].item(below) ?? terms[side].item(below));
      }
    }
  }
  return terms.merged.with(files);
}

/** Fails where the person would give up what came after they had chosen. */
function assertSeen(terms: ConflictTerms, path: string, { side, seen }: Choice): void {
  // Only what is given up must be as seen. Choosing ours is refused if theirs has changed since,
  // but not if ours has, whose newer version is then taken. A text from the editor replaces both,
  // so neither may have changed.
  const isAsSeen = (one: 'ours' | 'theirs') => isSameItem(terms[one].item(path), seen[one]);
  if ((side === 'ours' || isAsSeen('ours')) && (side === 'theirs' || isAsSeen('theirs'))) return;
  throw refused(`${path} has changed since you decided about it. Decide it again.`);
}

/** The changes of both, and those of the side alone where they meet. Files that can only be taken whole are left out. */
function joinedFor(
  side: 'ours' | 'theirs',
  { base, ours, theirs }: ConflictTerms,
  options: MergeOptions,
): ImmutableRevisionTree {
  const merge = mergeRevisionTrees(base, ours, theirs, { ...options, prefer: side });
  // Even with a preferred side some conflicts can remain. The tree then lacks those files, so
  // callers need a fallback of their own.
  return merge.status === 'merged' ? merge.tree : merge.merged;
}

function refused(message: string): RevisionPortError {
  return new RevisionPortError('UNSUPPORTED_OPERATION', message);
}
