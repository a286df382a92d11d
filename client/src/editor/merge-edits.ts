import {
  applyHunks,
  changesBeside,
  diffHunks,
  hunksOverlap,
  isSameHunk,
  mergeText,
  splitLines,
  type TextSides,
} from '@zorlen/revisions/merge';

export type MergedEdits =
  | { readonly text: string }
  /** Lines of the person's text that the other program has changed too. None where no single ones can be told. */
  | { readonly lines: readonly number[] };

/** Joins what the person and another program have changed, unless both changed the same lines. */
export function mergeEdits(texts: TextSides): MergedEdits {
  const [shorter, tail] = withoutTail(texts);
  const merge = mergeText(shorter);
  if (merge.status === 'merged') return { text: merge.text + tail };
  return { lines: merge.reason === 'overlap' ? linesInQuestion(shorter) : [] };
}

/**
 * The same, but the person's lines stand where both changed them. The base gets what only the other program has changed, so
 * that the rest is still the person's.
 */
export function mergeAroundMine({ base, ours, theirs }: TextSides): Omit<TextSides, 'theirs'> {
  const [shorter, tail] = withoutTail({ base, ours, theirs });
  const lines = splitLines(shorter.base);
  const mine = diffHunks(lines, splitLines(shorter.ours));
  const others = mine && diffHunks(lines, splitLines(shorter.theirs));
  if (!others) return { base, ours };
  const { free } = changesBeside(lines, mine, others);
  return {
    base: applyHunks(lines, free).join('') + tail,
    ours: applyHunks(lines, [...mine, ...free]).join('') + tail,
  };
}

export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** What makes one text another. Lines that are the same in both are left alone. */
export function changesBetween(before: string, after: string): TextChange[] {
  const [[shorterBefore = '', shorterAfter = '']] = splitOffTail(before, after);
  const lines = splitLines(shorterBefore);
  const whole = { start: 0, end: lines.length, replacement: [shorterAfter] };
  const hunks = diffHunks(lines, splitLines(shorterAfter)) ?? [whole];
  const changes: TextChange[] = [];
  let line = 0;
  let place = 0;
  for (const { start, end, replacement } of hunks) {
    for (; line < start; line += 1) place += lines[line]!.length;
    const replaced = lines.slice(start, end);
    const isLineByLine = replaced.length === replacement.length;
    const pairs = isLineByLine
      ? replaced.map((old, index) => [old, replacement[index]!] as const)
      : [[replaced.join(''), replacement.join('')] as const];
    for (const [old, fresh] of pairs) {
      changes.push(trimmed(place, old, fresh));
      place += old.length;
    }
    line = end;
  }
  return changes;
}

/** Drops the lines that all the texts end with: comparing long texts takes long. */
function splitOffTail(...texts: readonly string[]): [shorter: string[], tail: string] {
  const [first = ''] = texts;
  const shortest = Math.min(...texts.map(({ length }) => length));
  let length = 0;
  while (length < shortest && texts.every((text) => text.at(-1 - length) === first.at(-1 - length)))
    length += 1;
  const common = first.slice(first.length - length);
  const tail = common.slice(common.indexOf('\n') + 1 || common.length);
  return [texts.map((text) => text.slice(0, text.length - tail.length)), tail];
}

function withoutTail({ base, ours, theirs }: TextSides): [TextSides, tail: string] {
  const [shorter, tail] = splitOffTail(base, ours, theirs);
  return [{ base: shorter[0]!, ours: shorter[1]!, theirs: shorter[2]! }, tail];
}

function linesInQuestion({ base, ours, theirs }: TextSides): number[] {
  const lines = splitLines(base);
  const others = diffHunks(lines, splitLines(theirs)) ?? [];
  const numbers = new Set<number>();
  let growth = 0;
  for (const mine of diffHunks(lines, splitLines(ours)) ?? []) {
    const { start, end, replacement } = mine;
    for (const other of others) {
      if (!hunksOverlap(mine, other) || isSameHunk(mine, other)) continue;
      const within = Math.min(
        Math.max(0, other.start - start),
        Math.max(0, replacement.length - 1),
      );
      numbers.add(start + growth + within + 1);
    }
    growth += replacement.length - (end - start);
  }
  return Array.from(numbers);
}

/** A change without what both texts begin and end with, so that a cursor in the same line stays where it is. */
function trimmed(place: number, before: string, after: string): TextChange {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return {
    from: place + start,
    to: place + before.length - end,
    insert: after.slice(start, after.length - end),
  };
}
