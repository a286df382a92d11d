/*
 * Builds tiny triangle soups and checks how their edges are paired, how integer keys are numbered
 * and how a plane cuts them. The points `a` to `d` are the corners of one tetrahedron, and
 * `level`, the plane z = 0 that cuts away what lies above it, serves both cutting tests.
 */
import { expect, test } from 'vitest';
import { _Cut, _KeyIndex, _adjacency, _clipSegments, _crossings } from './mesh-cuts.ts';

const [a, b, c, d] = [
  [0, 0, 0],
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
] as const;
const soup = (...triangles: (readonly (readonly number[])[])[]) =>
  Float64Array.from(triangles.flat(2));

// An edge counts only with exactly two triangles, so three at one edge give 0. The 1e-12 corner
// welds with `a`, as the welding step is 1e-9 here.
test.each<[string, Float64Array, number]>([
  ['a tetrahedron', soup([a, c, b], [a, b, d], [b, c, d], [c, a, d]), 6],
  ['one triangle', soup([a, b, c]), 0],
  ['three triangles at one edge', soup([a, b, c], [a, b, d], [b, a, [0, -1, 0]]), 0],
  ['corners that differ by rounding', soup([a, b, c], [[1e-12, 0, 0], b, d]), 1],
  ['nothing', soup(), 0],
])('counts the inner edges of %s', (_, corners, count) => {
  expect(_adjacency(corners)[0]).toHaveLength(count);
});

// Swapping the triangles must leave `ends` unchanged, since the order comes from the keys of the
// corners.
test('an inner edge has its triangles, and its ends in one order from both sides', () => {
  const [t0, t1, ends] = _adjacency(soup([a, b, c], [b, a, d]));
  expect([...t0, ...t1]).toEqual([0, 1]);
  expect([...ends]).toEqual([...a, ...b]);
  expect(_adjacency(soup([b, a, d], [a, b, c]))[2]).toEqual(ends);
});

test('keys are numbered as they come, in a table that stays half empty', () => {
  expect([5, 8, 9].map((capacity) => new _KeyIndex(capacity, 2).table.length)).toEqual([
    16, 16, 32,
  ]);
  const index = new _KeyIndex(100, 3);
  const keys = Array.from({ length: 100 }, (_, at) => [at % 5, -at, at * 16] as const);
  expect(keys.map((key) => index.index(...key))).toEqual([...keys.keys()]);
  expect(keys.map((key) => index.index(...key))).toEqual([...keys.keys()]);
});

const level = new _Cut([0, 0, 0], [0, 0, 1], true);

// The heights are the z of `a`, `b` and `c`. With 3 and −1 the crossing lies a quarter of the way
// from `b` to `a`, at x = 0.75. A corner at height 0 isn't beyond, so it yields a segment without
// length.
test.each<[string, number[], number[]]>([
  ['beside it', [-1, -2, 0], []],
  ['with its corner on it', [0, 1, 2], [0, 0, 0, 0, 0, 0]],
  ['with one corner beyond', [3, -1, -3], [0.75, 0, 0, 0, 0.5, 0]],
  ['with two corners beyond', [-3, 1, 3], [0.75, 0, 0, 0, 0.5, 0]],
])('a plane crosses a triangle %s', (_, heights, expected) => {
  const corners = soup([a, b, c].map(([x, y], at) => [x, y, heights[at]!]));
  const found = [..._crossings(corners, level)];
  expect(found).toHaveLength(expected.length);
  for (const [at, value] of found.entries()) expect(value).toBeCloseTo(expected[at]!, 12);
});

// The first segment is cut at x = 1, the second lies wholly above and goes, and the third runs in
// the plane and stays.
test('segments end at the plane', () => {
  const segments = Float64Array.of(0, 0, -1, 4, 0, 3, 0, 0, 1, 0, 0, 2, 1, 0, 0, 2, 0, 0);
  expect([..._clipSegments(segments, level)]).toEqual([0, 0, -1, 1, 0, 0, 1, 0, 0, 2, 0, 0]);
});
