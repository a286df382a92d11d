// Texts line by line: what changed between two of them, and which changes of two people meet.

/** Lines of the base, from `start` up to `end`, and what takes their place. An insertion takes none away. */
export interface LineHunk {
  readonly start: number;
  readonly end: number;
  readonly replacement: readonly string[];
}

/** Changes of both sides that touch each other. */
export interface HunkGroup {
  readonly start: number;
  readonly end: number;
  readonly ours: readonly LineHunk[];
  readonly theirs: readonly LineHunk[];
}

/** Each line keeps its end, so the lines joined are the text again. */
export function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+/g) ?? [];
}

/** The table of 4,000 by 4,000 lines. It takes 32 MB for a moment. */
const maxDiffCells = 16_100_000;

/**
 * The changes from the base to the target, by their longest common subsequence. Nothing when finding it would take too
 * much memory. Lines that both begin with don't count for that: leaving them out changes no result. Leaving out those
 * that both end with can move a change.
 */
export function diffHunks(
  base: readonly string[],
  target: readonly string[],
): LineHunk[] | undefined {
  let common = 0;
  while (common < base.length && common < target.length && base[common] === target[common]) {
    common += 1;
  }
  const width = target.length - common + 1;
  if ((base.length - common + 1) * width > maxDiffCells) return undefined;
  const [from, to] = numbered(base.slice(common), target.slice(common));

  // Each cell has the length of the longest common subsequence from there on.
  // With so few cells, none of them can reach 65,536.
  const cells = new Uint16Array((from.length + 1) * width);
  for (let row = from.length - 1; row >= 0; row -= 1) fillRow(cells, row, from[row]!, to);

  const hunks: LineHunk[] = [];
  let row = 0;
  let column = 0;
  while (row < from.length || column < to.length) {
    if (row < from.length && from[row] === to[column]) {
      row += 1;
      column += 1;
      continue;
    }
    const start = row;
    const firstColumn = column;
    while (
      (row < from.length || column < to.length) &&
      (row === from.length || from[row] !== to[column])
    ) {
      const cell = row * width + column;
      const isInsertion =
        column < to.length && (row === from.length || cells[cell + 1]! >= cells[cell + width]!);
      if (isInsertion) column += 1;
      else row += 1;
    }
    hunks.push({
      start: common + start,
      end: common + row,
      replacement: target.slice(common + firstColumn, common + column),
    });
  }
  return hunks;
}

/** A function of its own, which the engine compiles well: nearly all of the time is spent here. */
function fillRow(cells: Uint16Array, row: number, line: number, to: Uint32Array): void {
  const start = row * (to.length + 1);
  const below = start + to.length + 1;
  let right = 0;
  for (let column = to.length - 1; column >= 0; column -= 1) {
    if (to[column] === line) {
      right = cells[below + column + 1]! + 1;
    } else {
      const under = cells[below + column]!;
      if (under > right) right = under;
    }
    cells[start + column] = right;
  }
}

/** Equal lines get equal numbers, which compare faster. */
function numbered(...texts: readonly (readonly string[])[]): readonly [Uint32Array, Uint32Array] {
  const numbers = new Map<string, number>();
  const [one, other] = texts.map((lines) =>
    Uint32Array.from(lines, (line) => numbers.getOrInsert(line, numbers.size)),
  );
  return [one!, other!];
}

/**
 * Whether two changes can't both be made. Those that only stand side by side can, unless both add the same line: it would
 * stand there twice.
 */
export function hunksOverlap(one: LineHunk, other: LineHunk): boolean {
  const isBeside = one.end === other.start || other.end === one.start;
  if (isBeside && addSameLine(one, other)) return true;
  const isInsertion = ({ start, end }: LineHunk) => start === end;
  if (isInsertion(one) && isInsertion(other)) return one.start === other.start;
  if (isInsertion(one)) return one.start > other.start && one.start < other.end;
  if (isInsertion(other)) return one.start < other.start && one.end > other.start;
  return Math.max(one.start, other.start) < Math.min(one.end, other.end);
}

/**
 * Nearly every block ends with "}" or ");". So such a line only counts where neither side has begun the block: both have
 * closed the one that was open before.
 */
function addSameLine(one: LineHunk, other: LineHunk): boolean {
  const lines = new Set(one.replacement.map((line) => line.trim()));
  const same = other.replacement.filter((line) => line.trim() !== '' && lines.has(line.trim()));
  const isWhole = (hunk: LineHunk) => openedBy([], [hunk]) === openedBy([], []);
  return (
    same.some((line) => /[\p{L}\p{N}]/u.test(line)) ||
    (same.length > 0 && !isWhole(one) && !isWhole(other))
  );
}

/** What one side has changed, as seen from the other side, whose changes are all made. */
export interface FurtherChanges {
  /** Those that can be made too. */
  readonly free: readonly LineHunk[];
  readonly colliding: readonly LineHunk[];
}

/** Leaves out what both sides have changed alike. */
export function changesBeside(
  base: readonly string[],
  made: readonly LineHunk[],
  others: readonly LineHunk[],
): FurtherChanges {
  const fresh = others.filter((hunk) => !made.some((one) => isSameHunk(one, hunk)));
  const apart = fresh.filter((hunk) => !made.some((one) => hunksOverlap(one, hunk)));
  // Both may have put `if (lid) {` before a block, one with the `}` behind its first line, the other behind its second.
  // Joined, the block would begin once and end twice.
  const isTorn =
    apart.length < others.length &&
    openedBy(base, apart) !== openedBy(base, []) &&
    openedBy(base, [...made, ...apart]) !== openedBy(base, others);
  const free = isTorn
    ? apart.filter((hunk) => openedBy(base, [hunk]) === openedBy(base, []))
    : apart;
  return { free, colliding: fresh.filter((hunk) => !free.includes(hunk)) };
}

/** How many brackets of each kind the changes leave open that were closed before. */
function openedBy(base: readonly string[], hunks: readonly LineHunk[]): string {
  const before = hunks.flatMap(({ start, end }) => base.slice(start, end)).join('');
  const after = hunks.flatMap(({ replacement }) => replacement).join('');
  const count = (text: string, bracket: string) => text.split(bracket).length;
  const openIn = (text: string, [open, close]: readonly [string, string]) =>
    count(text, open) - count(text, close);
  return brackets.map((pair) => openIn(after, pair) - openIn(before, pair)).join();
}

const brackets = [
  ['{', '}'],
  ['(', ')'],
  ['[', ']'],
] as const;

export function isSameHunk(one: LineHunk, other: LineHunk): boolean {
  return (
    one.start === other.start &&
    one.end === other.end &&
    one.replacement.length === other.replacement.length &&
    one.replacement.every((line, index) => line === other.replacement[index])
  );
}

/** The base's lines from `start` up to `end` with the changes made. They must not overlap. */
export function applyHunks(
  base: readonly string[],
  hunks: readonly LineHunk[],
  { start, end }: Pick<LineHunk, 'start' | 'end'> = { start: 0, end: base.length },
): string[] {
  const lines: string[] = [];
  let position = start;
  // At one position, an insertion comes before the range that is replaced there.
  for (const hunk of hunks.toSorted(byPosition)) {
    for (const line of base.slice(position, hunk.start)) lines.push(line);
    for (const line of hunk.replacement) lines.push(line);
    position = hunk.end;
  }
  for (const line of base.slice(position, end)) lines.push(line);
  // A side can end with a comment and no line end, and the other one go on below it.
  return lines.map((line, index) =>
    index < lines.length - 1 && !line.endsWith('\n') ? `${line}\n` : line,
  );
}

function byPosition(one: LineHunk, other: LineHunk): number {
  return one.start - other.start || one.end - other.end;
}

export function groupHunks(ours: readonly LineHunk[], theirs: readonly LineHunk[]): HunkGroup[] {
  const members = [
    ...ours.map((hunk) => ({ hunk, isOurs: true })),
    ...theirs.map((hunk) => ({ hunk, isOurs: false })),
  ].toSorted((one, other) => byPosition(one.hunk, other.hunk));
  const groups: { start: number; end: number; ours: LineHunk[]; theirs: LineHunk[] }[] = [];
  for (const { hunk, isOurs } of members) {
    let group = groups.at(-1);
    const isNear =
      group &&
      (hunk.start < group.end ||
        (hunk.start === group.start && hunk.end === group.end) ||
        [...group.ours, ...group.theirs].some((one) => hunksOverlap(one, hunk)));
    if (!group || !isNear) {
      group = { start: hunk.start, end: hunk.end, ours: [], theirs: [] };
      groups.push(group);
    }
    group.end = Math.max(group.end, hunk.end);
    (isOurs ? group.ours : group.theirs).push(hunk);
  }
  return groups;
}
