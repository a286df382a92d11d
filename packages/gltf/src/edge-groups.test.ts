/*
 * Checks that groupEdges joins the loose lines of an outline into whole edges again. Each outline
 * is cut into the lines of its closed ring, which are shuffled and partly turned round before they
 * are grouped. The edges found are compared with the expected ones by length alone, and within
 * each edge every line must begin where the one before it ends.
 */
import { expect, test } from 'vitest';
import { groupEdges } from './edge-groups.ts';

type Point = readonly [x: number, y: number];

/**
 * The end of the sweep is left out: three steps over 90 degrees give 0, 30 and 60, in radians.
 */
const degrees = (count: number, sweep = 360) =>
  Array.from({ length: count }, (_, step) => (step * sweep * Math.PI) / 180 / count);
const oval = (width: number, height: number): Point[] =>
  degrees(64).map((angle) => [width * Math.cos(angle), height * Math.sin(angle)]);

/** A rectangle whose corners are rounded by so many lines each. */
const rounded = (width: number, height: number, radius: number, lines: number): Point[] =>
  [0, 1, 2, 3].flatMap((corner) =>
    [...degrees(lines, 90), Math.PI / 2].map((angle): Point => {
      const [x, y] = [corner === 0 || corner === 3 ? width : -width, corner < 2 ? height : -height];
      const turned = angle + (corner * Math.PI) / 2;
      return [x / 2 + radius * Math.cos(turned), y / 2 + radius * Math.sin(turned)];
    }),
  );

const wave: Point[] = [
  ...Array.from({ length: 61 }, (_, x): Point => [x, 5 * Math.sin((x * Math.PI) / 15)]),
  [60, -20],
  [0, -20],
];

// A round corner of radius 5 is about 5π/2 = 7.85 long; three chords at radius 1.5 make 3 · 2 ·
// 1.5 · sin 15° = 2.33.
test.each<[name: string, outline: readonly Point[], lengths: readonly number[]]>([
  ['a plate', rounded(50, 20, 5, 16), [20, 50, 7.85, 20, 7.85, 50, 7.85, 7.85]],
  [
    'a plate with coarse corners',
    rounded(50, 20, 1.5, 3),
    [20, 50, 2.33, 20, 2.33, 50, 2.33, 2.33],
  ],
  ['an ellipse', oval(30, 10), [133.6]],
  ['a circle', oval(10, 10), [62.8]],
  ['a wave with corners at its ends', wave, [74, 20, 60, 20]],
])('%s has the edges that people see, in whatever order its lines come', (_, outline, lengths) => {
  // 37 shares no factor with 68, 16, 64 or 63 lines, so the shuffle takes each line exactly once.
  const lines = outline.map((point, at) => [point, outline[(at + 1) % outline.length]!]);
  // Every other line is turned round, and far ones follow each other.
  const shuffled = lines.map((_, at) => lines[(at * 37) % lines.length]!);
  const ends = shuffled.flatMap((line, at) => (at % 2 ? line : line.toReversed()));
  const grouped = groupEdges(
    ends.flatMap(([x, y]) => [x, y, 0]),
    { millimetre: 1 },
  );
  const found = grouped.edgeGroups.map(({ start, count }) => {
    const edge = grouped.lines.subarray(start, start + count);
    let length = 0;
    for (let at = 0; at < count; at += 6) {
      length += Math.hypot(edge[at + 3]! - edge[at]!, edge[at + 4]! - edge[at + 1]!);
      if (at > 0) expect(edge.subarray(at, at + 3)).toEqual(edge.subarray(at - 3, at));
    }
    return length;
  });
  const ascending = (one: number, other: number) => one - other;
  // Precision 0 lets a length be off by less than 0.5.
  expect(found.toSorted(ascending)).toEqual(
    lengths.toSorted(ascending).map((length) => expect.closeTo(length, 0)),
  );
});
