// Conflicts wait as revisions on branches of their own, "conflicts/<device>/<branch>", until a person decides them. The
// files of the project stay as they were. Each conflict has the one before it as its third parent.

import { RevisionPortError } from '../contract/errors.ts';
import type { ConflictRead } from '../contract/history.ts';
import type { RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { readConflictTerms, type ConflictTerms } from '../merge/terms.ts';
import { decodeText, mergeText } from '../merge/text.ts';
import type { MergeOptions } from '../merge/trees.ts';
import { revisionTreeId } from '../objects/tree-ids.ts';
import type { ConflictEntry } from '../workflows/facts.ts';
import { headHereOrInBackup } from './backup-branches.ts';
import { createEditConflicts, type EditConflictsOptions } from './edit-conflicts.ts';
import type { Operations } from './operations.ts';
import { provenanceOf } from './provenance.ts';

/**
 * Takes the options of createEditConflicts except recordConflict, which createConflicts supplies
 * itself, so that edits end up on the same lines as other conflicts.
 */
export interface ConflictsOptions extends Omit<EditConflictsOptions, 'recordConflict'> {
  readonly port: EditConflictsOptions['port'] &
    Pick<
      RevisionPort,
      | 'conflicts'
      | 'diff'
      | 'divergence'
      | 'listRefs'
      | 'listRemotes'
      | 'listTree'
      | 'log'
      | 'mergeBase'
      | 'renames'
      | 'updateRef'
    >;
  /**
   * `current` names the line that new conflicts go to, and `all` tells foreign lines from the
   * others.
   */
  readonly operations: Pick<Operations, 'devices'>;
  readonly mergeOptions: MergeOptions;
}

export interface NewConflict {
  /** The branch that it is about. */
  readonly into: string;
  /**
   * Becomes the first parent of the recorded revision, which also takes its files from here.
   */
  readonly theirs: string;
  readonly ours: string;
  /**
   * Without it, the conflict is recorded with an empty tree as its base.
   */
  readonly base?: string | undefined;
  readonly theirsLabel: string;
  readonly summary: string;
}

export type Conflicts = ReturnType<typeof createConflicts>;

/**
 * Listed refs carry this full prefix, while `line` values leave out "refs/heads/".
 */
const lines = 'refs/heads/conflicts';

/**
 * The methods share one list: listConflicts replaces it, and entryOf looks there first. Recording
 * adds nothing to it, so a new conflict is found by listing again.
 */
export function createConflicts(options: ConflictsOptions) {
  const { port, operations, identity, mergeOptions } = options;
  /** The conflicts as they were listed last, by their revisions. */
  let listed = new Map<string, ConflictEntry>();

  // Walks each line from its tip through the third parents, newest first. With C3, C2 and C1 on a
  // line and C2 already in the branch, only C3 waits.
  const listConflicts = async (): Promise<ConflictEntry[]> => {
    const refs = await port.listRefs(lines);
    const devices = refs.length > 0 ? (await operations.devices()).all : new Set<string>();
    const found: ConflictEntry[] = [];
    for (const { name, head: tip } of refs) {
      const line = targetOf(name);
      if (!line) continue;
      const decided = await decidedHeads(line.into);
      if (decided.length === 0) continue; // nobody can decide about a branch that is nowhere any more
      const foreign = !devices.has(line.device);
      const head = foreign ? await headHereOrInBackup(port, line.into) : undefined;
      let waiting: ConflictEntry[] = [];
      for (let id: string | undefined = tip; id !== undefined;) {
        const revision = await port.readRevision(id);
        // Once a head of the branch, here or on a remote, contains this revision, it is decided,
        // and so are the ones before it, as they are its ancestors.
        if (!revision?.receipt.conflicted || (await isIn(decided, id))) break;
        const [theirs, ours, earlier] = revision.parents;
        // A foreign conflict with neither side here also drops the newer ones gathered so far. If
        // C3 and C2 could be shown but C1 could not, the list ends empty, since deciding C3 would
        // settle C1 as well.
        const isShown = !foreign || (await hasOneOf(head, [theirs, ours]));
        // Whoever decides a later one has decided the earlier ones, too.
        if (isShown) waiting.push({ revisionId: id, line: line.name, into: line.into, foreign });
        else waiting = [];
        id = earlier;
      }
      found.push(...waiting);
    }
    // Replaced only after the whole listing has succeeded, so a failure leaves the former list in
    // place.
    listed = new Map(found.map((conflict) => [conflict.revisionId, conflict]));
    return found;
  };

  /** The branch itself, here and on the remotes. */
  const decidedHeads = async (branch: string): Promise<string[]> => {
    const [local, remote] = await Promise.all([
      port.readRef(branch),
      port.listRefs('refs/remotes'),
    ]);
    // Drops "refs", "remotes" and the remote's name: "refs/remotes/origin/feature/a" is a copy of
    // "feature/a".
    const copies = remote.filter(({ name }) => name.split('/').slice(3).join('/') === branch);
    return [...(local === undefined ? [] : [local]), ...copies.map(({ head }) => head)];
  };
  const isIn = async (heads: readonly string[], base: string): Promise<boolean> => {
    for (const head of heads) {
      // Nothing behind means that the head has all of `base`: it is that revision or a descendant
      // of it.
      if ((await port.divergence({ head, base })).behind === 0) return true;
    }
    return false;
  };

  /**
   * Without either side, the branch would be compared with one of them alone, and whoever decides would drop the other
   * unseen. It gets one with the next look at the backup.
   */
  const hasOneOf = async (
    head: string | undefined,
    sides: readonly (string | undefined)[],
  ): Promise<boolean> => {
    for (const side of sides) {
      if (head !== undefined && side !== undefined && (await isIn([head], side))) return true;
    }
    return false;
  };

  // An id from the last listing is answered as it stood then, even if it has been decided since.
  // Any other id costs a full listing first.
  const entryOf = async (revisionId: string): Promise<ConflictEntry | undefined> => {
    if (!listed.has(revisionId)) await listConflicts();
    return listed.get(revisionId);
  };

  // An id that is not listed is still read, only without a perspective. It fails when the revision
  // yields no terms.
  const conflictTermsOf = async (revisionId: string): Promise<ConflictTerms> => {
    const entry = await entryOf(revisionId);
    const perspective = entry && {
      head: await headHereOrInBackup(port, entry.into),
      recorder: !entry.foreign,
    };
    const terms = await readConflictTerms(port, revisionId, {
      ...mergeOptions,
      ...(perspective && { perspective }),
    });
    if (terms) return terms;
    const message = 'That revision records no conflict to resolve.';
    throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
  };

  // Moves the ref only from the head that the caller has seen, or creates it where `expectedHead`
  // is undefined. Of two recordings that start from the same tip, the later one fails instead of
  // cutting the other's conflict out of the chain.
  const publishMerge = async (
    name: string,
    expectedHead: string | undefined,
    head: string,
  ): Promise<void> => {
    const { status } = await port.updateRef({ name, expectedHead, head });
    if (status === 'updated') return;
    const message = `${name} moved while the merge was running. Try again.`;
    throw new RevisionPortError('ENGINE_FAILED', message);
  };

  const recordConflict = async (conflict: NewConflict) => {
    const { into, theirs, ours, base } = conflict;
    const { current } = await operations.devices();
    // A line has exactly one segment for the branch, so slashes are encoded, and percent signs
    // too, or decoding would not give the name back: "feature/a" becomes "feature%2Fa", and
    // "a%2Fb" becomes "a%252Fb".
    const line = `conflicts/${current}/${into.replaceAll(/[%/]/g, encodeURIComponent)}`;
    const tip = await port.readRef(line);
    const last = tip === undefined ? undefined : await port.readRevision(tip);
    // Recording the same two sides again returns the tip instead of stacking a duplicate. Only the
    // tip is compared, not the conflicts before it.
    const isRecorded = last?.parents[0] === theirs && last.parents[1] === ours;
    if (tip !== undefined && last?.receipt.conflicted && isRecorded)
      return { revisionId: tip, line };

    const treeIdOf = async (id: string | undefined) =>
      id === undefined ? undefined : (await port.readRevision(id))?.treeId;
    const [oursId, baseId, theirsId] = await Promise.all([ours, base, theirs].map(treeIdOf));
    const tree = await port.readTree(theirs, { largeObjects: 'local' });
    // Checked before anything is written, so a lost side leaves the line as it was.
    if (!tree || oursId === undefined || theirsId === undefined) {
      const message = 'This project no longer holds both sides of that conflict.';
      throw new RevisionPortError('UNKNOWN_REVISION', message);
    }
    const { objectFormat } = await port.describe();
    const none = revisionTreeId(new ImmutableRevisionTree(), objectFormat);
    // The parents put theirs first, but trees and labels go ours, base, theirs. Readers count on
    // both orders: listConflicts takes the third parent for the earlier conflict, and the search
    // for markers takes the first and the last label.
    const { commitId } = await port.writeRevision({
      tree,
      parents: [theirs, ours, ...(tip === undefined ? [] : [tip])],
      provenance: await provenanceOf(identity, { trigger: 'merge', leaseIds: [] }),
      summary: { generated: conflict.summary },
      conflict: {
        trees: [oursId, baseId ?? none, theirsId],
        labels: [into, 'base', conflict.theirsLabel],
      },
    });
    // Comes last, so the line never points to a revision that is not written yet.
    await publishMerge(line, tip, commitId);
    return { revisionId: commitId, line };
  };

  return {
    listConflicts,
    entryOf,
    conflictTermsOf,
    recordConflict,
    publishMerge,

    ...createEditConflicts({ ...options, recordConflict }),

    // Text conflicts come with all their versions and, where mergeText can settle them in favour
    // of ours, a draft to start from. For the others, one side has to be chosen.
    async readConflict(revisionId: string): Promise<ConflictRead> {
      const terms = await conflictTermsOf(revisionId);
      const { conflicts, labels, revisions } = terms;
      const files = conflicts.map((conflict) => {
        const { path } = conflict;
        if (conflict.type !== 'text') return wholeSidesOf(terms, path);
        const { base, ours, theirs } = conflict;
        const draft = mergeText({ base, ours, theirs }, 'ours');
        return {
          path,
          chooseOne: false,
          base,
          ours,
          theirs,
          ...(draft.status === 'merged' && { draft: draft.text }),
        };
      });
      const { ours, theirs } = revisions;
      return { revisionId, labels, sides: { ours, theirs }, files };
    },
  };
}

/** A file of which one side has to be taken whole. Its texts are only shown. */
function wholeSidesOf(
  { ours, theirs }: ConflictTerms,
  path: string,
): ConflictRead['files'][number] {
  const [own, other] = [ours, theirs].map((tree) => {
    const file = tree.file(path);
    // A pointer is text too, but showing it would pass it off as the file's content, so that side
    // stays without text.
    const isPointer = file && (file.largeObject ?? readLfsPointer(file.content)) !== undefined;
    return file && !isPointer ? decodeText(file.content) : undefined;
  });
  // A side lacks the file where it has no item at the path. Entries below that path mean that a
  // folder stands there instead.
  const side = !ours.item(path) ? 'ours' : !theirs.item(path) ? 'theirs' : undefined;
  const isFolder = side !== undefined && !{ ours, theirs }[side].entries(path).next().done;
  return {
    path,
    chooseOne: true,
    ...(own !== undefined && { ours: own }),
    ...(other !== undefined && { theirs: other }),
    ...(side && { lacking: { side, isFolder } }),
  };
}

/** What the name of a conflict's branch tells, or nothing for any other name. */
function targetOf(ref: string) {
  const name = ref.slice('refs/heads/'.length);
  const [, device, encoded] = /^conflicts\/([^/]+)\/([^/]+)$/.exec(name) ?? [];
  if (device === undefined || encoded === undefined) return undefined;
  // A malformed escape such as "%zz" makes decoding throw. Such a branch is passed over, so it
  // can't stop the listing of the others.
  try {
    return { name, device, into: decodeURIComponent(encoded) };
  } catch {
    return undefined;
  }
}
