// Conflicts wait as revisions on branches of their own, "conflicts/<device>/<branch>", until a person decides them. The
// files of the project stay as they were. Each conflict has the one before it as its third parent.

import { sameBytes, Topic } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { ConflictRead } from '../contract/history.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import type { InterruptedEdit } from '../materialize/interrupted-edits.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { readConflictTerms, type ConflictTerms } from '../merge/terms.ts';
import { decodeText, mergeText } from '../merge/text.ts';
import type { MergeOptions } from '../merge/trees.ts';
import { revisionTreeId } from '../objects/tree-ids.ts';
import type { Captures } from '../saving/captures.ts';
import { isLeftOut } from '../saving/left-out.ts';
import { placeOf } from '../saving/places.ts';
import type { ConflictEntry } from '../workflows/facts.ts';
import { headHereOrInBackup } from './backup-branches.ts';
import type { Fences } from './fences.ts';
import type { Operations } from './operations.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';

export interface ConflictsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'attributesBeside'
    | 'conflicts'
    | 'describe'
    | 'diff'
    | 'divergence'
    | 'ignoreContext'
    | 'ignoreRulesFor'
    | 'listRefs'
    | 'listRemotes'
    | 'listTree'
    | 'listWorktrees'
    | 'log'
    | 'mergeBase'
    | 'readRef'
    | 'readRevision'
    | 'readContents'
    | 'readTree'
    | 'renames'
    | 'updateRef'
    | 'writeRevision'
  >;
  readonly operations: Pick<Operations, 'devices'>;
  readonly captures: Captures;
  readonly identity: RevisionIdentity;
  readonly withFence: Fences;
  readonly mergeOptions: MergeOptions;
}

export interface NewConflict {
  /** The branch that it is about. */
  readonly into: string;
  readonly theirs: string;
  readonly ours: string;
  readonly base?: string | undefined;
  readonly theirsLabel: string;
  readonly summary: string;
}

export type Conflicts = ReturnType<typeof createConflicts>;

const lines = 'refs/heads/conflicts';

/** How far back the text is looked for that an editor began with. */
const originSteps = 20;

export function createConflicts(options: ConflictsOptions) {
  const { port, operations, identity, captures, withFence, mergeOptions } = options;
  /** The conflicts as they were listed last, by their revisions. */
  let listed = new Map<string, ConflictEntry>();
  const keptEdits = new Topic<void>({ name: 'edits that became conflicts' });

  const listConflicts = async (): Promise<ConflictEntry[]> => {
    const refs = await port.listRefs(lines);
    const devices = refs.length > 0 ? (await operations.devices()).all : new Set<string>();
    const found: ConflictEntry[] = [];
    for (const { name, head: tip } of refs) {
      const line = targetOf(name);
      if (!line) continue;
      const decided = await decidedHeads(line.into);
      if (decided.length === 0) continue; // nobody can decide about a branch that is nowhere any more
      for (let id: string | undefined = tip; id !== undefined;) {
        const revision = await port.readRevision(id);
        if (!revision?.receipt.conflicted || (await isIn(decided, id))) break;
        const foreign = !devices.has(line.device);
        found.push({ revisionId: id, line: line.name, into: line.into, foreign });
        id = revision.parents[2];
      }
    }
    listed = new Map(found.map((conflict) => [conflict.revisionId, conflict]));
    return found;
  };

  /** The branch itself, here and on the remotes. */
  const decidedHeads = async (branch: string): Promise<string[]> => {
    const [local, remote] = await Promise.all([
      port.readRef(branch),
      port.listRefs('refs/remotes'),
    ]);
    const copies = remote.filter(({ name }) => name.split('/').slice(3).join('/') === branch);
    return [...(local === undefined ? [] : [local]), ...copies.map(({ head }) => head)];
  };
  const isIn = async (heads: readonly string[], base: string): Promise<boolean> => {
    for (const head of heads) {
      if ((await port.divergence({ head, base })).behind === 0) return true;
    }
    return false;
  };

  const entryOf = async (revisionId: string): Promise<ConflictEntry | undefined> => {
    if (!listed.has(revisionId)) await listConflicts();
    return listed.get(revisionId);
  };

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
    const line = `conflicts/${current}/${into.replaceAll(/[%/]/g, encodeURIComponent)}`;
    const tip = await port.readRef(line);
    const last = tip === undefined ? undefined : await port.readRevision(tip);
    const isRecorded = last?.parents[0] === theirs && last.parents[1] === ours;
    if (tip !== undefined && last?.receipt.conflicted && isRecorded)
      return { revisionId: tip, line };

    const treeIdOf = async (id: string | undefined) =>
      id === undefined ? undefined : (await port.readRevision(id))?.treeId;
    const [oursId, baseId, theirsId] = await Promise.all([ours, base, theirs].map(treeIdOf));
    const tree = await port.readTree(theirs, { largeObjects: 'local' });
    if (!tree || oursId === undefined || theirsId === undefined) {
      const message = 'This project no longer holds both sides of that conflict.';
      throw new RevisionPortError('UNKNOWN_REVISION', message);
    }
    const { objectFormat } = await port.describe();
    const none = revisionTreeId(new ImmutableRevisionTree(), objectFormat);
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
    await publishMerge(line, tip, commitId);
    return { revisionId: commitId, line };
  };

  /** The revision that an editor began with: the latest that has its base, or else one from before the file changed. */
  const originOf = async (
    head: string,
    path: string,
    { base, theirs }: { readonly base?: Uint8Array; readonly theirs?: Uint8Array },
  ): Promise<{ readonly revision: string; readonly orphan: boolean }> => {
    let fallback: string | undefined;
    let revision = head;
    for (let step = 0, next: string | undefined = head; next && step < originSteps; step += 1) {
      revision = next;
      const tree = await port.readTree(revision, { paths: [path], largeObjects: 'local' });
      const content = tree?.get(path);
      if (isSame(content, base)) return { revision, orphan: false };
      if (!isSame(content, theirs)) fallback ??= revision;
      next = (await port.readRevision(revision))?.parents[0];
    }
    return fallback === undefined
      ? { revision, orphan: true }
      : { revision: fallback, orphan: false };
  };

  /** Writes the files of a revision with one of them changed. */
  const writeWith = async (
    revision: string,
    path: string,
    file: RevisionFile | undefined,
    {
      parent = revision,
      title,
      trigger,
    }: {
      readonly parent?: string;
      readonly title: string;
      readonly trigger: CutTrigger;
    },
  ): Promise<string> => {
    const tree = await port.readTree(revision, { largeObjects: 'local' });
    if (!tree) {
      const message = `The store holds no tree for ${revision}.`;
      throw new RevisionPortError('UNKNOWN_REVISION', message);
    }
    const receipt = await port.writeRevision({
      tree: tree.with(new Map([[path, file]])),
      parents: [parent],
      provenance: await provenanceOf(identity, { trigger, leaseIds: [] }),
      summary: { generated: title },
    });
    return receipt.commitId;
  };

  /** Nobody has asked for such a conflict, so nobody would look for it either. */
  const recordEdit = async (
    conflict: Omit<NewConflict, 'theirsLabel' | 'summary'>,
    path: string,
  ) => {
    const summary = `Your edit to ${path} needs your decision`;
    const recorded = await recordConflict({ ...conflict, theirsLabel: conflict.into, summary });
    keptEdits.emit();
    return recorded;
  };

  return {
    listConflicts,
    entryOf,
    conflictTermsOf,
    recordConflict,
    publishMerge,

    /** Emits when an edit has become a conflict. */
    keptEdits,

    /** Keeps an edit that was begun with another version of the file than the branch has, until the person decides. */
    async recordInterruptedEdit(into: string, head: string, edit: InterruptedEdit): Promise<void> {
      const { path, target, edited } = edit;
      // Their merge begins with this revision: otherwise the edit would count as one of the branch's own text.
      const before = { title: `${path} before your edit`, trigger: 'merge' } as const;
      const base = await writeWith(head, path, target, before);
      const own = { title: `Your edit to ${path}`, trigger: 'save', parent: base } as const;
      const ours = await writeWith(head, path, edited, own);
      await recordEdit({ into, theirs: head, ours, base }, path);
    },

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

    /** Keeps what the person has in an editor, and what somebody else saved over its beginning, until they decide. */
    async recordEditorConflict({
      path,
      base,
      mine,
    }: {
      readonly path: string;
      /** Null where the editor began without a file. */
      readonly base: string | null;
      readonly mine: string;
    }) {
      const place = await placeOf(port, liveCheckoutId).catch(() => undefined);
      const into = place?.branch;
      if (!place || into === undefined) {
        const message = 'This project has no files open to record a decision on.';
        throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
      }
      return withFence(place.id, async () => {
        const now = await captures.capture(place);
        if (await isLeftOut({ port, captures }, now, path)) {
          const message = `${path} is left out of the history, where both texts would be kept. Choose one of them.`;
          throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
        }
        const theirs = (await withContentsAt(port, now, [path])).get(path);
        const sides = {
          ...(base !== null && { base: Buffer.from(base) }),
          ...(theirs && { theirs }),
        };
        if (isSame(sides.base, theirs)) return { status: 'unchanged' } as const;
        const head = await port.readRef(into);
        if (head === undefined) {
          throw new RevisionPortError('UNKNOWN_REVISION', `${into} has no revision yet.`);
        }
        const origin = await originOf(head, path, sides);
        const tree = await port.readTree(origin.revision, { largeObjects: 'local' });
        if (!tree) {
          const message = `The store holds no tree for ${origin.revision}.`;
          throw new RevisionPortError('UNKNOWN_REVISION', message);
        }
        const mode = tree.mode(path) ?? '100644';
        const { commitId: ours } = await port.writeRevision({
          tree: tree.with(new Map([[path, { content: Buffer.from(mine), mode }]])),
          parents: origin.orphan ? [] : [origin.revision],
          provenance: await provenanceOf(identity, { trigger: 'save', leaseIds: [] }),
          summary: { generated: `Your edit to ${path}` },
        });
        const began = origin.orphan ? undefined : origin.revision;
        const recorded = await recordEdit({ into, theirs: head, ours, base: began }, path);
        return { status: 'recorded', into, ...recorded } as const;
      });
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
    const isPointer = file && (file.largeObject ?? readLfsPointer(file.content)) !== undefined;
    return file && !isPointer ? decodeText(file.content) : undefined;
  });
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

function isSame(one: Uint8Array | undefined, other: Uint8Array | undefined): boolean {
  return one && other ? sameBytes(one, other) : one === other;
}

/** What the name of a conflict's branch tells, or nothing for any other name. */
function targetOf(ref: string) {
  const name = ref.slice('refs/heads/'.length);
  const [, device, encoded] = /^conflicts\/([^/]+)\/([^/]+)$/.exec(name) ?? [];
  if (device === undefined || encoded === undefined) return undefined;
  try {
    return { name, device, into: decodeURIComponent(encoded) };
  } catch {
    return undefined;
  }
}
