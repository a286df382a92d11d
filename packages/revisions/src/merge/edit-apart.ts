import {
  applyHunks,
  diffHunks,
  groupHunks,
  splitLines,
  type HunkGroup,
  type LineHunk,
} from './lines.ts';
import { lineByLine, type TextSides } from './text.ts';

/**
 * Our text with what was edited from the base to theirs, and nothing else that the base has. No added line is lost: where
 * both sides have added lines, there are both. What we have put in place of lines that the edit replaces, too, only stays if that
 * is wanted. Nothing when the texts are too long to be compared.
 */
export function withEditApart(
  texts: TextSides,
  replaced: 'dropped' | 'kept' = 'dropped',
): string | undefined {
  const base = splitLines(texts.base);
  const changed = diffHunks(base, splitLines(texts.ours));
  const edit = changed && diffHunks(base, splitLines(texts.theirs));
  if (!edit) return undefined;
  // A size would stand beside the one that replaces it, if the next one was changed, too.
  const ours = changed.flatMap((hunk) => {
    const sizes = lineByLine(base, edit, [hunk]);
    const hasNew = sizes.some((one) => one.replacement.length > one.end - one.start);
    return hasNew ? [hunk] : sizes;
  });
  const hunks = groupHunks(ours, edit).map((group) => joined(base, group, replaced));
  return applyHunks(base, hunks).join('');
}

function joined(
  base: readonly string[],
  { start, end, ours, theirs: edit }: HunkGroup,
  replaced: 'dropped' | 'kept',
): LineHunk {
  const range = { start, end };
  const edited = applyHunks(base, edit, range);
  const isReplaced = (hunk: LineHunk) =>
    edit.some((one) => one.start < one.end && one.start <= hunk.start && hunk.end <= one.end);
  const isAlone = replaced === 'kept' ? ours.length === 0 : ours.every(isReplaced);
  if (isAlone) return { ...range, replacement: edited };
  const removed = new Set(edit.flatMap((hunk) => base.slice(hunk.start, hunk.end)));
  const kept = applyHunks(base, ours, range).filter((line) => !removed.has(line));
  const added = edit.flatMap(({ replacement }) => replacement);
  if (kept.every((line) => edited.includes(line))) {
    const isLeft = (line: string) => kept.includes(line) || added.includes(line);
    return { ...range, replacement: edited.filter(isLeft) }; // their order is the later one
  }
  return { ...range, replacement: [...kept, ...added.filter((line) => !kept.includes(line))] };
}
