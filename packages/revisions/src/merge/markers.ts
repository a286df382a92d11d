/*
 * Compares ours and theirs with their base line by line, then puts the changes back into the base
 * as one list of replacements. A place where only one side changed something, or both did the
 * same, is written out plainly, and one where they differ becomes a marker block. Where the places
 * can't be told apart, both texts go whole into a single block.
 */
import { seemsBinary } from '@zorlen/filesystem';
import {
  applyHunks,
  changesBeside,
  diffHunks,
  groupHunks,
  hunksOverlap,
  splitLines,
  type LineHunk,
} from './lines.ts';
import { decodeText } from './text.ts';

export interface ConflictLabels {
  readonly ours: string;
  readonly theirs: string;
}

/** A text with both versions of each place that both sides changed, as Git shows them. Nothing for other files. */
export function renderConflictMarkers({
  labels,
  ...sides
}: {
  readonly base?: Uint8Array | undefined;
  readonly ours?: Uint8Array | undefined;
  readonly theirs?: Uint8Array | undefined;
  readonly labels: ConflictLabels;
}): string | undefined {
  // A side without content counts as an empty text, so a file that one side has added or deleted
  // can still be shown.
  const texts = [sides.base, sides.ours, sides.theirs].map((content = new Uint8Array()) =>
    seemsBinary(content) ? undefined : decodeText(content),
  );
  if (texts.includes(undefined)) return undefined;
  const [base, ours, theirs] = texts.map((text) => splitLines(text!)) as [
    string[],
    string[],
    string[],
  ];
  const oursHunks = diffHunks(base, ours);
  const theirsHunks = diffHunks(base, theirs);
  if (!oursHunks || !theirsHunks) return markerBlock(ours, theirs, labels);
  const { colliding } = changesBeside(base, oursHunks, theirsHunks);
  const meets = (hunk: LineHunk) => oursHunks.some((one) => hunksOverlap(one, hunk));
  // Both may add the same “{” and close it at different lines. A colliding hunk can then overlap
  // none of ours, and marking place by place would miss it.
  if (!colliding.every(meets)) return markerBlock(ours, theirs, labels); // no single place is in question

  const hunks = groupHunks(oursHunks, theirsHunks).map((group) => {
    const { start, end } = group;
    const our = applyHunks(base, group.ours, group);
    const their = applyHunks(base, group.theirs, group);
    const isSettled =
      group.ours.length === 0 || group.theirs.length === 0 || our.join('') === their.join('');
    const settled = group.theirs.length > 0 ? their : our;
    return { start, end, replacement: isSettled ? settled : [markerBlock(our, their, labels)] };
  });
  return applyHunks(base, hunks).join('');
}

function markerBlock(
  ours: readonly string[],
  theirs: readonly string[],
  labels: ConflictLabels,
): string {
  const newline = [...ours, ...theirs].some((line) => line.endsWith('\r\n')) ? '\r\n' : '\n';
  // Without this newline, the next marker would go on in the last line of the text: “x” becomes
  // “x\n”. An empty side stays empty and gets no blank line.
  const ended = (lines: readonly string[]) => {
    const text = lines.join('');
    return text === '' || text.endsWith('\n') ? text : text + newline;
  };
  return [
    `<<<<<<< ${labels.ours}${newline}`,
    ended(ours),
    `=======${newline}`,
    ended(theirs),
    `>>>>>>> ${labels.theirs}${newline}`,
  ].join('');
}
