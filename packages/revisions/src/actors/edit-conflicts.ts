// An edit that was begun with another version of its file than the branch has now becomes a conflict, so that nothing is lost.

import { sameBytes, Topic } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import type { RevisionFile } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import type { InterruptedEdit } from '../materialize/interrupted-edits.ts';
import { withContentsAt } from '../merge/deferred.ts';
import type { Captures } from '../saving/captures.ts';
import { isLeftOut, type LeftOutOptions } from '../saving/left-out.ts';
import { placeOf } from '../saving/places.ts';
import type { NewConflict } from './conflicts.ts';
import type { Fences } from './fences.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';

export interface EditConflictsOptions {
  readonly port: LeftOutOptions['port'] &
    Pick<
      RevisionPort,
      'listWorktrees' | 'readContents' | 'readRef' | 'readRevision' | 'readTree' | 'writeRevision'
    >;
  readonly captures: Captures;
  readonly identity: RevisionIdentity;
  readonly withFence: Fences;
  readonly recordConflict: (
    conflict: NewConflict,
  ) => Promise<{ readonly revisionId: string; readonly line: string }>;
}

/** How far back the text is looked for that an editor began with. */
const originSteps = 20;

export function createEditConflicts(options: EditConflictsOptions) {
  const { port, identity, captures, withFence, recordConflict } = options;
  const keptEdits = new Topic<void>({ name: 'edits that became conflicts' });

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

function isSame(one: Uint8Array | undefined, other: Uint8Array | undefined): boolean {
  return one && other ? sameBytes(one, other) : one === other;
}
