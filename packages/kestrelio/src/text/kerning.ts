/*
 * Finds how far two neighbouring glyphs move, from the raw bytes of a font's GPOS or kern table.
 * The constructor settles on one source: kern is read only if GPOS yields no pair lookups. A kern
 * table is read at once into a map of sums, whereas GPOS subtables wait until a pair is first
 * asked of them. `pair` goes to the chosen source and keeps each answer, so that text with
 * recurring pairs costs little. Offsets in GPOS count from the structure that holds them, not from
 * the start of the table.
 */
import { TableView } from './table-view.ts';

/** How far two neighbouring glyphs are moved, in font units. */
export class PairAdjustment {
  /** What is added to the first glyph's advance. */
  readonly advance1: number;
  /** What is added to the first glyph's place. */
  readonly placement1: number;
  /**
   * The same for the second glyph. Values from a kern table leave both at 0.
   */
  readonly advance2: number;
  readonly placement2: number;

  constructor(advance1 = 0, placement1 = 0, advance2 = 0, placement2 = 0) {
    this.advance1 = advance1;
    this.placement1 = placement1;
    this.advance2 = advance2;
    this.placement2 = placement2;
  }

  toString(): string {
    const { advance1, placement1, advance2, placement2 } = this;
    return `PairAdjustment(advance1=${advance1}, placement1=${placement1}, advance2=${advance2}, placement2=${placement2})`;
  }
}

/**
 * Shared by all pairs that have no adjustment, so they cost no object each.
 */
const none = new PairAdjustment();

/** Glyph numbers have 16 bits. */
const pairKey = (left: number, right: number) => left * 65_536 + right;

/** The kerning of a font, from its GPOS table or else from its kern table. */
export class _Kerning {
  /**
   * The results of the outer lists add up, while within an inner list the first answer counts.
   */
  readonly lookups: readonly (readonly _PairPos[])[];
  /**
   * Advances by `pairKey`. Empty if GPOS is used.
   */
  readonly table: ReadonlyMap<number, number>;
  readonly source: 'GPOS' | 'kern' | null;
  /**
   * Also remembers pairs without an adjustment. Nothing is removed, so it grows with the different
   * pairs asked for.
   */
  readonly cache = new Map<number, PairAdjustment>();

  constructor(gpos?: Uint8Array, kern?: Uint8Array) {
    this.lookups = gpos ? _gposKernLookups(gpos) : [];
    const hasLookups = this.lookups.length > 0;
    this.table = kern && !hasLookups ? _kernTable(kern) : new Map();
    this.source = hasLookups ? 'GPOS' : this.table.size > 0 ? 'kern' : null;
  }

  pair(left: number, right: number): PairAdjustment {
    const key = pairKey(left, right);
    const known = this.cache.get(key);
    if (known) return known;
    const found = this.source === 'GPOS' ? this.#lookUp(left, right) : this.table.get(key);
    const adjustment = typeof found === 'number' ? new PairAdjustment(found) : (found ?? none);
    this.cache.set(key, adjustment);
    return adjustment;
  }

  /** In each lookup the first subtable that knows the pair counts. */
  #lookUp(left: number, right: number): PairAdjustment | undefined {
    let [advance1, placement1, advance2, placement2] = [0, 0, 0, 0];
    for (const subtables of this.lookups) {
      // A record of zeros is a find as well and ends the search in this lookup.
      const records = firstOf(subtables, (subtable) => subtable.find(left, right));
      if (!records) continue;
      const [first, second] = records;
      advance1 += first.advance;
      placement1 += first.placement;
      advance2 += second.advance;
      placement2 += second.placement;
    }
    const isMoved = advance1 !== 0 || placement1 !== 0 || advance2 !== 0 || placement2 !== 0;
    return isMoved ? new PairAdjustment(advance1, placement1, advance2, placement2) : undefined;
  }
}

/**
 * Results are tested for truth, so a `Result` that can be 0 or an empty string would be passed
 * over.
 */
function firstOf<Item, Result>(
  items: readonly Item[],
  find: (item: Item) => Result | null,
): Result | null {
  for (const item of items) {
    const found = find(item);
    if (found) return found;
  }
  return null;
}

const PAIR_ADJUSTMENT = 2;
const EXTENSION = 9;

export function _gposKernLookups(table: Uint8Array): _PairPos[][] {
  // The header alone takes 10 bytes.
  if (table.length < 10) return [];
  const gpos = new TableView(table);
  const [features, lookups] = [gpos.u16(6), gpos.u16(8)];
  // Features of several scripts may name the same lookup, which must add its values just once.
  const indices = new Set<number>();
  // A record has 6 bytes: the tag, then the feature's offset from the start of the feature list.
  for (let at = features + 2; at < features + 2 + 6 * gpos.u16(features); at += 6) {
    if (gpos.tag(at) !== 'kern') continue;
    const feature = features + gpos.u16(at + 4);
    for (const index of numbersAt(gpos, feature + 2)) indices.add(index);
  }
  // Lookups apply in the order of their indices, not in that of the features. Those left without
  // pair subtables are dropped, so that the constructor can turn to the kern table.
  return [...indices]
    .toSorted((a, b) => a - b)
    .map((index) => pairSubtables(gpos, lookups + gpos.u16(lookups + 2 + 2 * index)))
    .filter((subtables) => subtables.length > 0);
}

/** A count, and so many numbers. */
const numbersAt = (table: TableView, offset: number): number[] =>
  Array.from({ length: table.u16(offset) }, (_, at) => table.u16(offset + 2 + 2 * at));

function pairSubtables(gpos: TableView, lookup: number): _PairPos[] {
  const type = gpos.u16(lookup);
  return numbersAt(gpos, lookup + 4).flatMap((offset) => {
    const start = lookup + offset;
    const isExtension = type === EXTENSION;
    // An extension only wraps a subtable of another type, to which it leads by a 32-bit offset
    // from its own start.
    const ownType = isExtension ? gpos.u16(start + 2) : type;
    if (ownType !== PAIR_ADJUSTMENT) return [];
    return [new _PairPos(gpos, isExtension ? start + gpos.u32(start + 4) : start)];
  });
}

/** What a pair adjustment tells of one of its glyphs. */
interface ValueRecord {
  readonly placement: number;
  readonly advance: number;
}

type PairRecords = readonly [first: ValueRecord, second: ValueRecord];

/** Returns the records of a pair of glyphs, if there are any. */
type PairFinder = (left: number, right: number) => PairRecords | null;

/** One subtable of pair adjustments, read when it is first asked. */
export class _PairPos {
  readonly #table: TableView;
  readonly #offset: number;
  /**
   * Made by the first `find`, so that subtables which no pair reaches are never parsed.
   */
  #finder: PairFinder | undefined;

  constructor(gpos: TableView, offset: number) {
    this.#table = gpos;
    this.#offset = offset;
  }

  find(left: number, right: number): PairRecords | null {
    this.#finder ??= readPairPos(this.#table, this.#offset);
    return this.#finder(left, right);
  }
}

function readPairPos(gpos: TableView, offset: number): PairFinder {
  const format = gpos.u16(offset);
  const coverage = _coverage(gpos, offset + gpos.u16(offset + 2));
  const [first, second] = [gpos.u16(offset + 4), gpos.u16(offset + 6)];
  // Each bit set in a format stands for one 16-bit field. Formats 12 and 1 put the second record
  // at byte 4 and give 6 bytes in all.
  const secondAt = 2 * bitCount(first);
  const size = secondAt + 2 * bitCount(second);
  const recordsAt = (at: number): PairRecords => [
    readValue(gpos, at, first),
    readValue(gpos, at + secondAt, second),
  ];
  if (format === 1) return listedPairs(gpos, offset, coverage, size, recordsAt);
  // An unknown format knows no pairs, so that later subtables are still asked.
  if (format !== 2) return () => null;

  const classes1 = _classDef(gpos, offset + gpos.u16(offset + 8));
  const classes2 = _classDef(gpos, offset + gpos.u16(offset + 10));
  const [count1, count2] = [gpos.u16(offset + 12), gpos.u16(offset + 14)];
  return (left, right) => {
    // Must come before the classes, because a glyph that isn't covered would pass for one of class
    // 0.
    if (!coverage.has(left)) return null;
    const [class1, class2] = [classes1.get(left) ?? 0, classes2.get(right) ?? 0];
    // A class beyond the counts would lead to bytes outside the matrix.
    if (class1 >= count1 || class2 >= count2) return null;
    // A row for each first class: with `count2` 2 and `size` 2, classes 0 and 1 lead to byte 18.
    return recordsAt(offset + 16 + (class1 * count2 + class2) * size);
  };
}

/** Each first glyph has a list of its partners. */
function listedPairs(
  gpos: TableView,
  offset: number,
  coverage: ReadonlyMap<number, number>,
  size: number,
  recordsAt: (at: number) => PairRecords,
): PairFinder {
  // By coverage index, filled as first glyphs are asked for.
  const sets = new Map<number, Map<number, PairRecords>>();
  const readSet = (index: number) => {
    const pairs = new Map<number, PairRecords>();
    if (index >= gpos.u16(offset + 8)) return pairs;
    const start = offset + gpos.u16(offset + 10 + 2 * index);
    for (let pair = 0; pair < gpos.u16(start); pair += 1) {
      // The partner's glyph number takes 2 bytes ahead of its two value records.
      const at = start + 2 + pair * (2 + size);
      pairs.set(gpos.u16(at), recordsAt(at + 2));
    }
    return pairs;
  };
  return (left, right) => {
    const index = coverage.get(left);
    // Compared with undefined, since 0 is the index of the first covered glyph.
    if (index === undefined) return null;
    const pairs = sets.get(index) ?? readSet(index);
    sets.set(index, pairs);
    return pairs.get(right) ?? null;
  };
}

const X_PLACEMENT = 1;
const Y_PLACEMENT = 2;
const X_ADVANCE = 4;

/**
 * Fields stand in the order of their bits and absent ones take no room. The advance is thus at
 * byte 0 for format 4, at 2 for format 5 and at 4 for format 7. Later fields, such as the y
 * advance, are passed over by way of `size`.
 */
function readValue(table: TableView, at: number, format: number): ValueRecord {
  const beforeAdvance = 2 * bitCount(format & (X_PLACEMENT | Y_PLACEMENT));
  return {
    placement: (format & X_PLACEMENT) === 0 ? 0 : table.i16(at),
    advance: (format & X_ADVANCE) === 0 ? 0 : table.i16(at + beforeAdvance),
  };
}

function bitCount(value: number): number {
  let count = 0;
  for (let rest = value; rest > 0; rest >>>= 1) count += rest & 1;
  return count;
}

/** The index of each covered glyph. */
export function _coverage(table: TableView, offset: number): Map<number, number> {
  const format = table.u16(offset);
  if (format === 1) {
    // The glyph's place in the list is its index.
    return new Map(numbersAt(table, offset + 2).map((glyph, index) => [glyph, index]));
  }
  return format === 2 ? readRanges(table, offset + 2, true) : new Map<number, number>();
}

/** The class of each glyph that has one. */
export function _classDef(table: TableView, offset: number): Map<number, number> {
  const format = table.u16(offset);
  if (format === 1) {
    // The classes are listed for consecutive glyphs from this one on.
    const start = table.u16(offset + 2);
    return new Map(numbersAt(table, offset + 4).map((value, at) => [start + at, value]));
  }
  return format === 2 ? readRanges(table, offset + 2, false) : new Map<number, number>();
}

/** Ranges of glyphs that have one value, or values that rise with them. */
function readRanges(table: TableView, offset: number, isRising: boolean): Map<number, number> {
  const values = new Map<number, number>();
  const count = table.u16(offset);
  for (let range = 0; range < count; range += 1) {
    const at = offset + 2 + 6 * range;
    const [start, end, value] = [table.u16(at), table.u16(at + 2), table.u16(at + 4)];
    for (let glyph = start; glyph <= end; glyph += 1) {
      // A range from 10 to 12 with value 5 gives 5, 6, 7 if rising, else 5 for all three.
      values.set(glyph, isRising ? value + glyph - start : value);
    }
  }
  return values;
}

/** How the subtables of the two kinds of kern tables differ. */
interface KernLayout {
  readonly count: number;
  readonly start: number;
  /**
   * Bytes before the pair count of a subtable.
   */
  readonly header: number;
  lengthAt(table: TableView, at: number): number;
  /** Whether it holds plain pairs for horizontal text. */
  isUsable(table: TableView, at: number): boolean;
}

const appleLayout = (kern: TableView): KernLayout => ({
  count: kern.u32(4),
  start: 8,
  header: 8,
  lengthAt: (table, at) => table.u32(at),
  // The low byte is the format, which must be 0 for a plain list of pairs.
  isUsable: (table, at) => (table.u16(at + 4) & 0xe0ff) === 0, // not vertical, crossing or varying
});

const microsoftLayout = (kern: TableView): KernLayout => ({
  count: kern.u16(2),
  start: 4,
  header: 6,
  lengthAt: (table, at) => table.u16(at + 2),
  // Here the format is in the high byte and must be 0 too.
  isUsable: (table, at) => (table.u16(at + 4) & 0xff07) === 1, // horizontal, no least values, not crossing
});

export function _kernTable(table: Uint8Array): Map<number, number> {
  const pairs = new Map<number, number>();
  if (table.length < 4) return pairs;
  const kern = new TableView(table);
  // Apple's version has 32 bits. Microsoft's has 16 and is followed by the count, so a table with
  // version 0 and one subtable reads as 1 here.
  const layout = kern.u32(0) === 0x1_0000 ? appleLayout(kern) : microsoftLayout(kern);
  const { count, start, header } = layout;
  // Stops at the end of the table even if the count promises more.
  for (
    let [subtable, at] = [0, start];
    subtable < count && at + header <= kern.length;
    subtable += 1
  ) {
    const length = layout.lengthAt(kern, at);
    if (!layout.isUsable(kern, at)) {
      // A length below the header's size, such as 0, must not keep the loop in place.
      at += Math.max(length, header);
      continue;
    }
    const pairCount = kern.u16(at + header);
    // Skips the pair count and three search values of 2 bytes each.
    const first = at + header + 8;
    for (let pair = first; pair < first + 6 * pairCount; pair += 6) {
      const key = pairKey(kern.u16(pair), kern.u16(pair + 2));
      // A pair found in several subtables gets the sum: 5 and -10 make -5.
      pairs.set(key, (pairs.get(key) ?? 0) + kern.i16(pair + 4));
    }
    // The length has 16 bits only, which long tables exceed.
    at = Math.max(at + length, first + 6 * pairCount);
  }
  return pairs;
}
