/*
 * Builds small GPOS and kern tables number by number and checks the adjustments that `_Kerning`
 * finds in them. The helpers work out offsets and lengths from the parts they are given, while
 * `listed` and `classed` have theirs written out. The cases cover how lookups add up, how a
 * subtable hides later ones, both kinds of kern tables, and which table is used when a font has
 * both.
 */
import { expect, test } from 'vitest';
import { _Kerning, PairAdjustment } from './kerning.ts';
import { _Writer } from './table-writer.ts';

const A = 3;
const V = 4;
const W = 5;

/**
 * Every entry takes two bytes, so offsets are twice a count of entries. Negative values are
 * written as 16-bit patterns, such as 0xfff6 for -10.
 */
const table = (numbers: readonly number[]) => {
  const writer = new _Writer();
  for (const number of numbers) writer.u16(number);
  return writer.done();
};

/** A GPOS table whose feature names one lookup for each list of subtables. */
function gpos(lookups: readonly (readonly number[][])[], feature = ['ke', 'rn']): Uint8Array {
  // Two letters share one 16-bit number.
  const tag = feature.map((letters) => letters.charCodeAt(0) * 256 + letters.charCodeAt(1));
  // The feature starts 8 bytes into the list, after the count (2) and one record (6).
  const features = [1, ...tag, 8, 0, lookups.length, ...lookups.keys()];
  const built = lookups.map((subtables) => {
    // Offsets count from the lookup's own start, past its three fixed numbers and the offsets
    // themselves.
    const start = 6 + 2 * subtables.length;
    const offsets = subtables.map((_, at) => start + 2 * subtables.slice(0, at).flat().length);
    return [2, 0, subtables.length, ...offsets, ...subtables.flat()];
  });
  // These count from the start of the lookup list.
  const places = built.map(
    (_, at) => 2 + 2 * lookups.length + 2 * built.slice(0, at).flat().length,
  );
  const list = [lookups.length, ...places, ...built.flat()];
  return table([1, 0, 0, 10, 10 + 2 * features.length, ...features, ...list]);
}

/** Pairs by their glyphs: the first glyph's y advance (to be ignored) and x advance, and the second's x placement. */
const listed = (right: number, advance: number, placement = 0) => [
  1,
  12,
  4 | 8,
  1,
  1,
  18,
  /* coverage */ 1,
  1,
  A,
  /* pairs */ 1,
  right,
  advance,
  99,
  placement,
];
/** Pairs by classes: W has one of its own, and A before it moves. */
const classed = (advance: number) => [
  2,
  20,
  4,
  0,
  26,
  32,
  1,
  2,
  0,
  advance,
  1,
  1,
  A,
  1,
  0,
  0,
  1,
  W,
  1,
  1,
];

test('adds up what the lookups of GPOS tell of a pair', () => {
  const both = new _Kerning(gpos([[listed(V, 0xffce, 7)], [listed(V, 10), listed(V, 500)]]));
  // 0xffce is -50, and the second lookup adds 10. Its 500 is in a later subtable of the same
  // lookup and doesn't count.
  expect(both.pair(A, V)).toEqual(new PairAdjustment(-40, 0, 0, 7));
  expect(both.pair(A, V)).toBe(both.pair(A, V));
  expect(both.pair(V, A)).toEqual(new PairAdjustment());
  // Pairs that aren't moved share one object, even between fonts.
  expect(both.pair(V, A)).toBe(new _Kerning().pair(1, 2));

  // Classes know every pair that begins with a covered glyph, so that later subtables aren't asked.
  const byClass = new _Kerning(gpos([[classed(30), listed(V, 500)]]));
  expect(byClass.pair(A, W).advance1).toBe(30);
  // V has no class of its own and so gets class 0, whose advance of 0 is an answer too and hides
  // the 500.
  expect(byClass.pair(A, V).advance1).toBe(0);
  expect(String(byClass.pair(A, W))).toBe(
    'PairAdjustment(advance1=30, placement1=0, advance2=0, placement2=0)',
  );
});

/**
 * The three zeros hold the place of search values, which the reader skips.
 */
const pairs = (...values: (readonly [number, number, number])[]) => [
  values.length,
  0,
  0,
  0,
  ...values.flat(),
];
/**
 * The length wraps at 16 bits, as it does in long tables.
 */
const microsoft = (coverage: number, body: readonly number[]) => [
  0,
  (6 + 2 * body.length) % 65_536,
  coverage,
  ...body,
];
const apple = (coverage: number, body: readonly number[]) => [
  0,
  8 + 2 * body.length,
  coverage,
  0,
  ...body,
];

test('reads the kern tables of Microsoft and Apple', () => {
  const unusable = pairs([A, V, 1000]);
  // The pairs take 66,000 bytes, so the stored length is 66,014 - 65,536 = 478 and can't lead to
  // the next subtable.
  const long = pairs(
    ...Array.from({ length: 11_000 }, (_, at) => [at === 0 ? A : at + 10, V, 5] as const),
  );
  for (const kern of [
    [
      0,
      5,
      ...[3, 5, 0x0201].flatMap((coverage) => microsoft(coverage, unusable)),
      ...microsoft(1, long),
      ...microsoft(1, pairs([A, V, 0xfff6], [V, A, 2])),
    ],
    [
      1,
      0,
      0,
      4,
      ...apple(0x8000, unusable),
      ...apple(2, unusable),
      ...apple(0, pairs([A, V, 5])),
      ...apple(0, pairs([A, V, 0xfff6])),
    ],
  ]) {
    const kerning = new _Kerning(undefined, table(kern));
    expect(kerning.source).toBe('kern');
    // Usable subtables add up, 5 - 10, and the 1000 of the others is left out.
    expect(kerning.pair(A, V)).toEqual(new PairAdjustment(-5));
  }
});

test('asks the kern table only where GPOS has no kerning', () => {
  const kern = table([0, 1, ...microsoft(1, pairs([V, A, 9]))]);
  const sourceOf = (table?: Uint8Array) => new _Kerning(table, kern).source;
  // GPOS has kerning, though none for this pair, so the 9 of the kern table isn't used.
  expect(new _Kerning(gpos([[listed(V, 5)]]), kern).pair(V, A).advance1).toBe(0);
  expect(sourceOf(gpos([[listed(V, 5)]], ['ma', 'rk']))).toBe('kern');
  expect(sourceOf(gpos([]))).toBe('kern');
  expect(sourceOf()).toBe('kern');
});
