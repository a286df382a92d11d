/*
 * Checks wires from building and ordering through walking, cutting, joining and closing to merging
 * and plane fitting. Most paths are axis-parallel lines at z = 0, so lengths and joints can be
 * worked out by hand. Where a wire needs no change, the tests ask for the very same object back.
 */
import { expect, test } from 'vitest';
import { Edge, makeFace, Vector, Wire } from '../index.ts';
import { k } from '../kernel/module.ts';
import { _mergedLines } from './merged-lines.ts';
import { _fitPlane, _loopArea } from './wire.ts';

type Point = [x: number, y: number];
const line = ([ax, ay]: Point, [bx, by]: Point) =>
  Edge._fromCurve(k.create_line_segment([ax, ay, 0], [bx, by, 0]));
/**
 * Sorting is off, so the edges keep the order of the points. The slice drops the first point,
 * which makes `points[at]` the one before `to`.
 */
const path = (...points: Point[]) =>
  new Wire(
    points.slice(1).map((to, at) => line(points[at]!, to)),
    { sort: false },
  );
const ends = (wire: Wire) => wire._edges.map(({ start, end }) => [start.x, end.x]);

test('puts edges in order and turns them, or leaves them as they are', () => {
  const [a, b] = [line([0, 0], [1, 0]), line([1, 0], [2, 0])];
  expect(ends(new Wire([b, a]))).toEqual([
    [0, 1],
    [1, 2],
  ]);
  expect(ends(new Wire([a, b.reversed()]))).toEqual([
    [0, 1],
    [1, 2],
  ]);
  const apart = line([5, 0], [6, 0]);
  // One edge that touches no other leaves the whole list in the order given, even though a and b
  // would join.
  expect(new Wire([b, a, apart])._edges).toEqual([b, a, apart]);
  expect(new Wire([a, [b, new Wire(apart)]]).edges()).toHaveLength(3);
  expect(() => new Wire([])).toThrow('a wire needs at least one edge');
  expect(() => new Wire([a, 5] as never)).toThrow('a wire is made of edges, got number');
  expect(() => new Wire([a], { sorted: true } as never)).toThrow('(its options: sort)');
});

test('walks, splits and trims by the whole length', () => {
  const wire = path([0, 0], [3, 0], [3, 1]);
  // The wire is 3 + 1 = 4 long, so 0.5 lies 2 along it, while 0.9 lies at 3.6, past the corner and
  // on the upright edge.
  expect(wire.pointAt(0.5).toArray()).toEqual([2, 0, 0]);
  expect(wire.pointAt(2).toArray()).toEqual([3, 1, 0]);
  expect(wire.tangentAt(0.9).toArray()).toEqual([0, 1, 0]);
  const [before, after] = wire.split([3, 0]);
  expect([before.length, after.length]).toEqual([3, 1]);
  expect(before._edges[0]).toBe(wire._edges[0]);
  // From 2 along the wire to 3.5 along it leaves 1.5.
  expect(wire.trim(0.5, [3, 0.5]).length).toBeCloseTo(1.5, 12);
  // The place 0.75 is exactly the corner at 3, and no empty piece of the second edge may remain.
  expect(wire.trim(0, 0.75)._edges).toHaveLength(1);
  expect(() => wire.split(0)).toThrow('split: the point is an end of the wire');
  expect(() => wire.trim(0.5, 0.5)).toThrow('trim: the start must come before the end');
  expect(() => wire.split([1, 1])).toThrow('lies 1 off the wire');
});

test('becomes one edge where its edges meet', () => {
  const edge = path([0, 0], [3, 0], [3, 4]).toEdge();
  expect(edge.length).toBeCloseTo(7, 9);
  const gap = Wire._raw([line([0, 0], [1, 0]), line([1 + 2e-6, 0], [2, 0])]);
  expect(() => gap.toEdge()).toThrow('toEdge: the edges do not meet: a gap of 2e-06 at (1, 0, 0)');
});

test('closes with a line back to its start', () => {
  const open = path([0, 0], [3, 0], [3, 4]);
  expect(() => makeFace(open)).toThrow('use wire.close()');
  expect(makeFace(open.close()).area).toBeCloseTo(6, 9);
  // The closing line is the hypotenuse: 3 + 4 + 5 = 12.
  expect(open.close().length).toBeCloseTo(12, 9);
  const closed = open.close();
  expect(closed.close()).toBe(closed);
});

test('judges its joints, the closing one included', () => {
  expect(path([0, 0], [1, 0], [1, 1]).continuity()).toMatchObject({ level: 'G0', angle: 90 });
  expect(path([0, 0], [1, 0], [2, 0]).continuity().level).toBe('G2');
  // A lone closed edge still has one joint, where its end meets its own start.
  expect(new Wire(Edge._fromCurve(k.create_circle([0, 0, 0], 2))).continuity().level).toBe('G2');
  expect(() => path([0, 0], [1, 0]).continuity()).toThrow('the wire has no joints');
});

test('merges lines that go straight on, also across the start of a closed wire', () => {
  // The path starts in the middle of the bottom side, so that side's halves are the first and the
  // last of eight edges.
  const square = path([1, 0], [2, 0], [2, 1], [2, 2], [1, 2], [0, 2], [0, 1], [0, 0], [1, 0]);
  const merged = _mergedLines(square);
  expect(merged._edges.map(({ length }) => length)).toEqual([2, 2, 2, 2]);
  expect(_mergedLines(merged)).toBe(merged);
  expect(_loopArea(square)).toBeCloseTo(4, 12);
});

test('fits a plane through points', () => {
  const ring = [new Vector(0, 0, 1), new Vector(1, 0, 1), new Vector(1, 1, 1)];
  expect(_fitPlane(ring).zDir.toArray()).toEqual([0, 0, 1]);
  // Here the sign of the normal is left open, so only its size is compared.
  expect(Math.abs(_fitPlane(ring, false).zDir.z)).toBeCloseTo(1, 12);
});
