// Somebody may edit a file that was already replaced, before all the others are. If they are put back then, it has the text
// that was to come, with that edit in it.

import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { diffHunks, splitLines } from '../merge/lines.ts';
import { decodeText } from '../merge/text.ts';
import { mergeRevisionTrees, type MergeOptions } from '../merge/trees.ts';

export interface InterruptedEdit {
  readonly path: string;
  /** What was there before it was replaced. */
  readonly earlier: RevisionFile;
  readonly target: RevisionFile | undefined;
  readonly edited: RevisionFile;
}

/**
 * Returns the earlier file with the edit in it, or "both" where that had changed the same lines. Nothing where the file
 * stays as it is, since whoever wrote it began with the earlier one.
 */
export function joinEdit(
  { path, earlier, target, edited }: InterruptedEdit,
  options: MergeOptions,
): RevisionFile | 'both' | undefined {
  const [before, after, now] = [earlier, target, edited].map(textOf);
  if (before === undefined || after === undefined || now === undefined) return undefined;
  if (differingLines(before, now) <= differingLines(after, now)) return undefined;
  const treeOf = (file: RevisionFile | undefined) =>
    new ImmutableRevisionTree(file && [{ path, ...file }]);
  const merge = mergeRevisionTrees(treeOf(target), treeOf(earlier), treeOf(edited), options);
  return merge.status === 'merged' ? merge.tree.file(path) : 'both';
}

/** A file that isn't there has no lines. */
function textOf(file: RevisionFile | undefined): string | undefined {
  if (!file) return '';
  const isLarge = file.largeObject ?? readLfsPointer(file.content);
  return isLarge ? undefined : decodeText(file.content);
}

function differingLines(one: string, other: string): number {
  const [from, to] = [splitLines(one), splitLines(other)];
  while (from.length > 0 && from.at(-1) === to.at(-1)) {
    from.pop();
    to.pop();
  }
  const hunks = diffHunks(from, to);
  if (!hunks) return from.length + to.length;
  return hunks.reduce(
    (sum, { start, end, replacement }) => sum + end - start + replacement.length,
    0,
  );
}
