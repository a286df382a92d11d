/*
 * Checks how edges measure, cut, transform and meet, using a line, a circle and an S-shaped spline
 * built straight from kernel curves, plus edges taken from a box and a cylinder. The small
 * builders hand a fresh kernel curve to `Edge._fromCurve`, which takes it over, so those edges
 * have no body and no adjoining faces. Expected values come from plain geometry or from comparing
 * an edge with its own reverse.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder, Edge, Pos, Rot, type Vector, Wire } from '../index.ts';
import { k } from '../kernel/module.ts';
import { _canonicalCurve } from './curves.ts';

const line = (...ends: [from: number[], to: number[]]) =>
  Edge._fromCurve(k.create_line_segment(...(ends as [never, never])));
const circle = (radius: number) => Edge._fromCurve(k.create_circle([0, 0, 0], radius));
/** A curve from (0, 0) to (3, 0), above the axis first and then below it. */
const wave = () =>
  Edge._fromCurve(
    _canonicalCurve(
      [
        [0, 0, 0],
        [1, 2, 0],
        [2, -2, 0],
        [3, 0, 0],
      ],
      [0, 0, 0, 0, 1, 1, 1, 1],
      3,
      null,
    ),
  );

const close = (point: Vector, expected: number[]) =>
  point.toArray().forEach((part, axis) => expect(part).toBeCloseTo(expected[axis]!, 9));

test('tells places by fractions of the length in the edge’s own direction', () => {
  // Fractions of a line are plain interpolation, while the circle and the spline go through arc
  // length in the kernel, so both routes of `_param` run.
  for (const edge of [line([0, 0, 0], [10, 0, 0]), circle(5), wave()]) {
    const back = edge.reversed();
    // Exact equality holds because fraction 0 of a reversed edge turns into 1, for which `_param`
    // returns the upper end of the range without computing.
    expect(back._param(0)).toBe(edge._range()[1]);
    expect(back._fraction(edge._range()[1])).toBe(0);
    for (const t of [0, 0.2, 0.7, 1]) {
      close(back.pointAt(t), edge.pointAt(1 - t).toArray());
      close(
        back.tangentAt(t),
        edge
          .tangentAt(1 - t)
          .neg()
          .toArray(),
      );
      expect(edge._fraction(edge._param(t))).toBeCloseTo(t, 9);
    }
    // Cuts follow the reversed direction: `before` is the first 0.3 of `back`, hence the last 0.3
    // of `edge`.
    const [before, after] = back.split(0.3);
    expect(before.length).toBeCloseTo(0.3 * edge.length, 9);
    close(before.start, back.start.toArray());
    close(after.start, before.end.toArray());
    const middle = back.trim(0.2, 0.6);
    expect(middle.geomType).toBe(edge.geomType);
    close(middle.start, back.pointAt(0.2).toArray());
    close(middle.end, back.pointAt(0.6).toArray());
    close(edge.trim(edge.pointAt(0.2), edge.pointAt(0.6)).end, edge.pointAt(0.6).toArray());
  }
});

test('refuses places that are not on the edge', () => {
  const edge = line([0, 0, 0], [1, 0, 0]);
  expect(() => edge.trim(0.1, 1.5)).toThrow(
    'trim: a fraction of the edge runs from 0 to 1, got 1.5',
  );
  expect(() => edge.trim(0.6, 0.2)).toThrow('trim: the start must come before the end');
  expect(() => edge.split(0)).toThrow('split: the point is an end of the edge');
  // At length 1 the bound is 1e-6 * max(1, 1) = 1e-6, so 2e-6 is too far; at length 10 it is 1e-5
  // and the same offset passes.
  expect(() => edge.split([0.5, 2e-6])).toThrow(
    'split: the point (0.5, 2e-06, 0) lies 2e-06 off the edge (the nearest point of the edge is (0.5, 0, 0))',
  );
  expect(line([0, 0, 0], [10, 0, 0]).split([5, 2e-6])).toHaveLength(2); // the bound grows with the edge
});

test('keeps lines and circles exact when they are moved, turned, mirrored and scaled', () => {
  const arc = circle(5).trim(0.1, 0.4);
  for (const moved of [
    arc.moved(Pos(1, 2, 3).mul(Rot(10, 20, 30))),
    arc.scale(2),
    arc.scale(-1),
    arc.scale([1, -1, 1]),
  ]) {
    expect(moved.geomType).toBe('circle');
    // Length and radius must grow by the same factor: 2 for `scale(2)`, where the radius becomes
    // 10, and 1 for the rigid move and the mirrorings.
    expect(moved.length / arc.length).toBeCloseTo(moved.radius / 5, 12);
  }
  close(arc.scale([1, -1, 1]).start, arc.start.toArray().with(1, -arc.start.y));
  // Unequal scaling turns the circle into an ellipse with half axes 10 and 5, which a circle
  // cannot hold.
  const stretched = circle(5).scale([2, 1, 1]);
  expect(stretched.geomType).toBe('bspline');
  for (let t = 0; t < 1; t += 0.1) {
    const { x, y } = stretched.pointAt(t);
    expect((x / 10) ** 2 + (y / 5) ** 2).toBeCloseTo(1, 12);
  }
});

test('finds the tightest bend and where an edge begins to bend to the other side', () => {
  expect(line([0, 0, 0], [1, 0, 0])._minRadius()).toEqual([Infinity, 0]);
  expect(circle(5).minRadius).toBeCloseTo(5, 12);
  // The tightest bend of an ellipse is at the ends of its long axis, with radius b²/a = 5²/10 =
  // 2.5.
  expect(circle(5).scale([2, 1, 1]).minRadius).toBeCloseTo(25 / 10, 6);
  // The curve is point-symmetric about (1.5, 0), so the bend changes side at half its length.
  expect(wave().inflections()).toEqual([expect.closeTo(0.5, 9)]);
  expect(circle(5).scale([2, 1, 1]).inflections()).toEqual([]);
});

test('finds where edges and wires meet, each place once', () => {
  const across = line([-10, 0, 0], [10, 0, 0]);
  const hits = across.intersections(circle(5));
  expect(hits.map(({ x }) => x)).toEqual([expect.closeTo(-5, 9), expect.closeTo(5, 9)]);
  // Both edges of the wire touch `across` at their shared corner (0, 0, 0), which must count as
  // one place.
  const corner = new Wire([line([0, -5, 0], [0, 0, 0]), line([0, 0, 0], [5, 5, 0])]);
  expect(across.intersections(corner)).toHaveLength(1);
  expect(corner.intersections(across)).toHaveLength(1);
  expect(() => across.intersections(across.reversed())).toThrow(
    'an edge lies on itself everywhere',
  );
  expect(() => across.intersections(corner, { tolerance: 0 })).toThrow(
    'the tolerance must be positive, got 0',
  );
  expect(circle(5).selfIntersections()).toEqual([]);
});

test('tells how the faces of a body meet', () => {
  const edges = Box(10, 20, 30).edges();
  expect(edges.map((edge) => edge.convexity)).toEqual(Array.from(edges, () => 'convex'));
  expect(edges[0]!.dihedralAngle).toBeCloseTo(90, 9);
  expect(edges[0]!.continuity().level).toBe('G0');
  // Seams have to be asked for here, and this one joins the wall to itself, hence smooth.
  const seam = Cylinder(5, 10)
    .edges({ seams: true })
    .filter((edge) => edge.isSeam)
    .one();
  expect(seam.convexity).toBe('smooth');
  expect(() => circle(1).continuity()).toThrow('it is a free curve');
  expect(() => edges[0]!.continuity(0.5)).toThrow('continuity: samples must be at least 1');
});

test('refuses the edges of a disposed body', () => {
  const box = Box(1, 1, 1);
  const [edge] = box.edges();
  box.dispose();
  // `length` is cached after its first reading, so the edge must not be measured before the
  // disposal; only a fresh computation reaches the check in `_curve`.
  expect(() => edge!.length).toThrow('the body was disposed');
});
