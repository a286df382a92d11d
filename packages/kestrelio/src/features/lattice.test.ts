/*
 * Checks a lattice from its making to its use: how points are laid out, selected and moved, and
 * what `deform` then makes of a body or a point. Expected numbers are worked out by hand from the
 * weights of the control points. The tests share one box but build their own lattices, because
 * moving points changes a lattice in place.
 */
import { expect, test } from 'vitest';
import {
  Axis,
  Box,
  BoundBox,
  Cylinder,
  deform,
  Lattice,
  type LatticeIndex,
  Rectangle,
  Sphere,
  Vector,
  X,
  Z,
} from '../index.ts';
import { _axisIndex } from './lattice.ts';

/**
 * Centred on the origin, so its corners lie at ±5, ±10 and ±15, and its volume is 6000.
 */
const box = Box(10, 20, 30);

test('spreads its points over the box of a shape', () => {
  const lattice = new Lattice(box);
  expect([lattice.points.length, lattice.points[0]!.length]).toEqual([3, 3]);
  expect(lattice.points[1]![1]![1]).toEqual([0, 0, 0]);
  expect(new Lattice(box, [2, 3, 4]).points.flat(2)).toHaveLength(24);
  const flat = new Lattice(Rectangle(4, 6), 2, { margin: 1 });
  // Half of 4 × 6 is 2 and 3; the margin of 1 makes that 3 and 4, and gives the flat z direction
  // its only size, from −1 to 1.
  expect(flat.points[0]![0]![0]).toEqual([-3, -4, -1]);
  expect(flat.points[1]![1]![1]).toEqual([3, 4, 1]);
  expect(() => new Lattice(Rectangle(4, 6))).toThrow('give a margin for flat shapes');
  // Just past each limit, a fraction, and lists that are too short or too long.
  for (const counts of [13, 1, 2.5, [3, 3], [3, 3, 3, 3]]) {
    expect(() => new Lattice(box, counts)).toThrow('counts must be 2 to 12 points per direction');
  }
  expect(() => new Lattice('box' as never)).toThrow('expected a BoundBox or a shape, got string');
});

test('selects points by their places', () => {
  const lattice = new Lattice(box);
  // One place along x, the same one twice along y and all three along z: 1 × 2 × 3, with repeats
  // kept.
  expect(lattice._cells([-1, [0, 0], null])).toHaveLength(6);
  // The order is that of the selector, not of the grid.
  expect(lattice._cells([-1, 0, [2, 1]])).toEqual([
    [2, 0, 2],
    [2, 0, 1],
  ]);
  const refusals: readonly (readonly [LatticeIndex, string])[] = [
    [[3], 'index 3 is out of bounds for axis 0 with size 3'],
    [[null, null, -4], 'index -4 is out of bounds for axis 2 with size 3'],
    [[1.5], 'Lattice: an index is a whole number, null (all) or an array of whole numbers'],
  ];
  for (const [index, message] of refusals) {
    expect(() => lattice.scale(index, 2)).toThrow(message);
  }
  expect(lattice.points).toEqual(lattice._rest); // nothing has moved
});

test('moves, scales and turns what is selected', () => {
  const lattice = new Lattice(box).scale([null, null, -1], 0.5);
  // The mean of the top layer is (0, 0, 15), so x and y are halved and z stays.
  expect(lattice.points[0]![0]![2]).toEqual([-2.5, -5, 15]);
  // A point that comes twice weighs twice in the mean, and moves once: 0 is at −5, 2 at 5.
  const twice = new Lattice(box).scale([[0, 0, 2], 0, 0], [0.5, 1, 1]);
  // The mean of −5, −5 and 5 is −5/3. The point lies 10/3 below it, and half of that is 5/3.
  expect(twice.points[0]![0]![0]![0 as never]).toBeCloseTo(-5 / 3 - 5 / 3, 9);
  const turned = new Lattice(box).rotate([null, null, -1], 'z', 90);
  expect(new Vector(turned.points[2]![2]![2]!).isClose([-10, 5, 15])).toBe(true);
  expect(new Lattice(box).move([1, 1, 1], [0, 0, 2]).points[1]![1]![1]).toEqual([0, 0, 2]);
  // Only the direction of an axis counts, not its place or its sign.
  const axes = ['Y', 'z', new Axis([1, 2, 3], [0, 0, -1]), X];
  expect(axes.map(_axisIndex)).toEqual([1, 2, 2, 0]);
  // 'xy' must be refused by its length, since a search for it in 'xyz' would find 0.
  for (const axis of [new Axis([0, 0, 0], [1, 1, 0]), 'xy', 1]) {
    expect(() => _axisIndex(axis)).toThrow("axis must be X, Y or Z (or 'x', 'y', 'z')");
  }
});

test('pulls parts along, exactly where a polynomial can', () => {
  const rest = deform(box, new Lattice(box));
  expect(rest.faces().every((face) => face.isPlanar)).toBe(true);
  // With two points along each direction the walls stay straight.
  const tapered = deform(box, new Lattice(box, 2).scale([null, null, -1], 0.5));
  // The section shrinks evenly from 1 to 0.5, and the mean of its square is (1 + 0.5 + 0.25) / 3.
  expect(tapered.volume).toBeCloseTo((6000 * 1.75) / 3, 6);
  // A middle point weighs 1/3 on average along a direction of three, and so 1/9 over the face.
  const bulged = deform(box, new Lattice(box).move([1, 1, -1], [0, 0, 9]));
  // The top rises by 9 × 1/9 = 1 on average, over an area of 200.
  expect(bulged.volume).toBeCloseTo(6000 + 200, 6);
  expect(bulged.check()).toEqual([]);
  // In the middle of the face the point weighs 1/2 along each direction, so 1/4 of the 9 arrives.
  expect(bulged.bbox().max.z).toBeCloseTo(15 + 9 / 4, 6);

  const drilled = Cylinder(10, 30).cut(Cylinder(3, 40).rotate(X, 90));
  const stretched = new Lattice(drilled, 2).scale(null, [1, 2, 1.5]);
  const oval = deform(drilled, stretched);
  // 1 × 2 × 1.5 = 3.
  expect(oval.volume / drilled.volume).toBeCloseTo(3, 5);
  expect(oval.check()).toEqual([]);
  expect(deform(Sphere(5), new Lattice(Sphere(5)).move([-1], [2, 0, 1])).check()).toEqual([]);

  const lattice = new Lattice(new BoundBox([0, 0, 0], [2, 2, 2]), 2);
  lattice.points[1]![1]![1] = new Vector(4, 2, 2);
  // In the middle each of the eight corners weighs 1/8, and one of them has moved by 2 along x.
  expect(deform([1, 1, 1], lattice).toArray()).toEqual([1.25, 1, 1]);
});

test('refuses a lattice that turns the part inside out, or has lost its form', () => {
  // The top layer goes from 15 to −25, below the bottom one at −15.
  const folded = new Lattice(box).move([null, null, -1], [0, 0, -40]);
  expect(() => deform(box, folded)).toThrow(
    /the lattice folds the part onto itself near \(.*\); a point was moved past its neighbours/,
  );
  // Too short, not finite, and no point at all: each is found only when `deform` reads the points.
  for (const point of [[1, 2], [1, 2, NaN], 'here']) {
    const broken = new Lattice(box);
    broken.points[0]![0]![0] = point as never;
    expect(() => deform(box, broken)).toThrow('points must stay a finite (nx, ny, nz, 3) array');
  }
  expect(() => deform(box, Z as never)).toThrow('deform: expected a Lattice, got Axis');
});
