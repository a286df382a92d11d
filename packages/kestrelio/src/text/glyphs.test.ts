/*
 * Checks that glyph outlines become few exact curves, that what they enclose is filled even where
 * contours overlap or cross, and that finished glyphs are kept for reuse. Small contours, written
 * as lists of control points, go straight to `_pieces` and `_sum`. Larger ones pass through
 * `_makeGlyph` and then `build`, so that the plan and the kernel curves are checked together by
 * the area and faces of the region.
 */
import { expect, test } from 'vitest';
import { Plane } from '../index.ts';
import { build } from '../sketches/loop-plan.ts';
import { _curves, _glyph, _makeGlyph, _pieces, _sum, type Piece } from './glyphs.ts';
import { loadFont } from './font.ts';
import type { Contour, Point } from './outline.ts';
import { _segmentArea } from './segments.ts';

/** Closed lines through corners. */
const polygon = (...corners: Point[]): Contour =>
  corners.map((corner, at) => [corner, corners[(at + 1) % corners.length]!]);
/**
 * Turns around both the order of the segments and the points within each, so that the contour
 * stays closed while its area changes sign.
 */
const reversed = (contour: Contour): Contour =>
  contour.toReversed().map((segment) => segment.toReversed());
const square = polygon([0, 0], [1, 0], [1, 1], [0, 1]);

const linesOf = (pieces: readonly Piece[]) =>
  pieces.map((piece) => (piece.kind === 'line' ? [piece.a, piece.b] : piece.kind));

test('makes one line of those that go on', () => {
  const halved = polygon([0.5, 0], [1, 0], [1, 1], [0.5, 1], [0, 1], [0, 0]);
  // The sides begin at [1, 0] because `_pieces` starts after the first corner, and two lines in a
  // row count as a corner even when they are in line.
  const sides = [
    [
      [1, 0],
      [1, 1],
    ],
    [
      [1, 1],
      [0, 1],
    ],
    [
      [0, 1],
      [0, 0],
    ],
    [
      [0, 0],
      [1, 0],
    ],
  ];
  expect(linesOf(_pieces(square))).toEqual(sides);
  expect(linesOf(_pieces(halved))).toEqual(sides);
});

test('makes one spline of curves that go on smoothly', () => {
  const base: Contour = [
    [
      [4, 0],
      [0, 0],
    ],
  ];
  // The line in `base` makes a corner at both ends of the curves, so the pieces start with it and
  // the spline comes second.
  const splineOf = (...curves: Contour) => _pieces([...curves, ...base])[1];
  const quadratics = [
    [
      [0, 0],
      [0, 2],
      [1, 2],
    ],
    [
      [1, 2],
      [2, 2],
      [4, 0],
    ],
  ] as const;
  // The control points beside the joint [1, 2] are both 1 away from it, hence the knot 1 / (1 +
  // 1). The joint itself is no pole.
  expect(splineOf(...quadratics)).toEqual({
    kind: 'spline',
    degree: 2,
    poles: [
      [0, 0],
      [0, 2],
      [2, 2],
      [4, 0],
    ],
    knots: [0, 0, 0, 0.5, 1, 1, 1],
  });
  const cubics = [
    [
      [0, 0],
      [0, 1],
      [0, 2],
      [1, 2],
    ],
    [
      [1, 2],
      [4, 2],
      [4, 1],
      [4, 0],
    ],
  ] as const;
  // Here the distances are 1 and 3, so the joint is at 1 / 4, and a cubic has that knot twice.
  expect(splineOf(...cubics)).toMatchObject({
    knots: [0, 0, 0, 0, 0.25, 0.25, 1, 1, 1, 1].map((knot) =>
      knot === 0.25 ? expect.closeTo(0.25, 12) : knot,
    ),
  });
  // A joint that is all but at its neighbour counts as a corner.
  const uneven = [
    [
      [0, 0],
      [0, 2],
      [0.001, 2],
    ],
    [
      [0.001, 2],
      [3, 2],
      [4, 0],
    ],
  ] as const;
  // The share is 0.001 / 3, below the least of 0.001, which leaves the line and two separate
  // splines.
  expect(_pieces([...uneven, ...base])).toHaveLength(3);
});

test('measures exactly, and leaves out what has no area', () => {
  const areaOf = (contour: Contour) => _sum(contour.map(_segmentArea));
  expect([square, reversed(square)].map(areaOf)).toEqual([1, -1]);
  // The arch fills two thirds of its control triangle, whose area is 2, and runs clockwise, hence
  // the minus.
  expect(
    areaOf([
      [
        [0, 0],
        [1, 2],
        [2, 0],
      ],
      [
        [2, 0],
        [0, 0],
      ],
    ]),
  ).toBeCloseTo(-4 / 3, 12);
  // Plain addition would lose the 1 beside 1e100 and give 0.
  expect(_sum([1e100, 1, -1e100])).toBe(1);
  // `toBe` tells 0 from -0.
  expect(_sum([-0])).toBe(0);
  expect(_makeGlyph([polygon([0, 0], [9, 0], [4, 0])])).toBeNull();
  expect(_makeGlyph([])).toBeNull();
});

/**
 * At a scale of 0.01 a block of 400 by 400 units gets an area of 16.
 */
const regionOf = (...outline: Contour[]) => {
  const { plan, pieces } = _makeGlyph(outline)!;
  return build(plan, (loop) => _curves(pieces[loop]!, 0.01), Plane.XY, 'Text');
};
const block = (x: number, y: number, width: number, height: number) =>
  polygon([x, y], [x + width, y], [x + width, y + height], [x, y + height]);

test('fills what contours run around in any way', () => {
  const hole = reversed(block(100, 100, 200, 200));
  expect(regionOf(block(0, 0, 400, 400), hole).area).toBeCloseTo(12, 9);
  // A stroke that crosses another, and one that lies within it.
  expect(regionOf(block(0, 0, 400, 400), block(300, 100, 400, 100)).area).toBeCloseTo(19, 9);
  // Both blocks run the same way, so the inner one is wound around twice and stays filled.
  expect(regionOf(block(0, 0, 400, 400), block(100, 100, 100, 100)).area).toBeCloseTo(16, 9);
});

test('fills strokes that cross themselves', () => {
  // A band that runs around a square opening and ends on itself
  const band = polygon(
    [0, 0],
    [400, 0],
    [400, 400],
    [-100, 400],
    [-100, 300],
    [300, 300],
    [300, 100],
    [100, 100],
    [100, 500],
    [0, 500],
  );
  const region = regionOf(band);
  expect(region.faces()).toHaveLength(1);
  expect(region.faces()[0]!.wires()).toHaveLength(2);
  // The full square less its opening, plus the two ends that stick out at the left and at the top.
  expect(region.area).toBeCloseTo(16 - 4 + 1 + 1, 9);
  // Two quadratic curves that cross twice
  const lens = [
    [
      [0, 0],
      [200, 300],
      [400, 0],
    ],
    [
      [400, 0],
      [400, 100],
    ],
    [
      [400, 100],
      [200, -200],
      [0, 100],
    ],
    [
      [0, 100],
      [0, 0],
    ],
  ] as const;
  expect(regionOf(lens).faces()).toHaveLength(3);
});

test('keeps the 4096 glyphs that were used last', () => {
  const font = loadFont();
  const first = _glyph(font, 36);
  expect(_glyph(font, 36)).toBe(first);
  // With glyph 36 these make exactly 4096, so nothing is dropped yet.
  for (let glyph = 1000; glyph < 1000 + 4095; glyph += 1) _glyph(font, glyph);
  expect(_glyph(font, 36)).toBe(first);
  // Asking for the known glyphs again moves them behind glyph 36, and the one new glyph at the end
  // then pushes it out.
  for (let glyph = 1000; glyph < 1000 + 4096; glyph += 1) _glyph(font, glyph);
  expect(_glyph(font, 36)).not.toBe(first);
});
