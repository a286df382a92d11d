// Git puts away what somebody has just changed: into a stash, or with the branch that the folder leaves. It comes back with
// these. If a revision had it meanwhile, Git would take it for deleted from the folder, and keep it so.

import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { readDeferred } from '../merge/deferred.ts';
import { hasAny, isTyped, meet, standsIn, type PersonsEdit } from './persons-edits.ts';
import type { TypedEdit, TypedOptions } from './typed-edits.ts';

export interface PutAwayOptions extends TypedOptions {
  readonly port: TypedOptions['port'] &
    Pick<RevisionPort, 'listTree' | 'putAwaySince' | 'readRevision' | 'readTree'>;
}

/** When an edit was made, in milliseconds since 1970. */
export interface Timed {
  readonly at?: number;
}

/** The edits but for those that Git has put away. What somebody has overwritten is nowhere, and stays among them. */
export async function withoutPutAway<Edit extends PersonsEdit & Timed>(
  options: PutAwayOptions,
  files: ImmutableRevisionTree,
  edits: readonly Edit[],
): Promise<readonly Edit[]> {
  const { port } = options;
  const since = Math.min(...edits.map(({ at = Infinity }) => at));
  const revisions = since === Infinity ? [] : await port.putAwaySince(since);
  if (revisions.length === 0) return edits;
  const places = await Promise.all(revisions.map((id) => filesPutAwayIn(port, id)));
  const isPutAway = async (edit: Edit) => {
    const typedOn = withNext(edit, edits);
    const isIn = async (tree: ImmutableRevisionTree) =>
      (await standsIn(options, tree, edit)) || (await standsIn(options, tree, typedOn));
    if (await isIn(files)) return false;
    for (const place of places) {
      // A stash brings the old name of a file back, and leaves the new one where it is.
      const isHalfMoved = 'from' in edit && hasAny(files, edit.to) && !hasAny(place, edit.from);
      if (isHalfMoved || (await isIn(place))) return true;
    }
    return false;
  };
  const away: Edit[] = [];
  for (const edit of edits.toReversed()) {
    const isInAway = away.some((later) => !isTyped(later) && meet(later, edit));
    if (isInAway || (await isPutAway(edit))) away.push(edit);
  }
  return edits.filter((edit) => !away.includes(edit));
}

/** The edit with those that go on from its text: a save that reads half a line divides what is typed. */
function withNext(edit: PersonsEdit, edits: readonly PersonsEdit[]): PersonsEdit {
  if (!isTyped(edit)) return edit;
  return edits.slice(edits.indexOf(edit) + 1).reduce<TypedEdit>((whole, next) => {
    const isNext = isTyped(next) && next.path === whole.path && next.before === whole.after;
    return isNext ? { ...whole, after: next.after } : whole;
  }, edit);
}

/** A stash has new files in a revision of their own. */
async function filesPutAwayIn(
  port: PutAwayOptions['port'],
  revisionId: string,
): Promise<ImmutableRevisionTree> {
  const files = await readDeferred(port, revisionId);
  const newFiles = (await port.readRevision(revisionId))?.parents[2];
  if (newFiles === undefined) return files;
  const added = await readDeferred(port, newFiles);
  return files.with(new Map(Array.from(added.entries(), ({ path }) => [path, added.item(path)])));
}
