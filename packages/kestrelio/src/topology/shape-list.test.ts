/*
 * Checks how lists of shapes rank, group, filter and pick their members, on boxes and cylinders
 * small enough to work out by hand. Solids stand centred on the origin, so expected coordinates
 * are half of a size. Exact matches are used where a number passes through unchanged, and close
 * ones where the kernel computes it.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder, Location, Plane, ShapeList, Vertex, Z } from '../index.ts';
import { _asPlane } from './as-plane.ts';
import { _list } from './shape-list.ts';

const heights = (...all: number[]) => _list(all.map((z) => new Vertex([0, 0, z])));

test('groups by a key, each group as wide as the tolerance at most', () => {
  // Ranked, the heights are 0, 0.00006 and 0.00012. The last is only 0.00006 above its neighbour
  // but 0.00012 above the group's first, more than the default 0.0001, so it opens a new group.
  const groups = heights(0.00012, 0, 0.00006).groupBy(Z);
  expect(groups.map((group) => group.map(({ point }) => point.z))).toEqual([
    [0, 0.00006],
    [0.00012],
  ]);
  expect(new ShapeList().groupBy()).toEqual([]);
});

test('sorts by axes, properties, functions and distances', () => {
  const box = Box(10, 20, 30);
  expect(box.faces().sortBy('area').at(-1)!.area).toBeCloseTo(600, 9);
  // Twelve edges fall into four each of 10, 20 and 30; the capital in the key does not matter, as
  // names are lower-cased.
  expect(
    box
      .edges()
      .groupBy('Length')
      .map((group) => group.length),
  ).toEqual([4, 4, 4]);
  expect(box.faces().sortBy('x')[0]!.center().x).toBeCloseTo(-5, 9);
  expect(box.vertices().sortBy(({ point }) => -point.x)[0]!.point.x).toBe(5);
  expect(box.faces().sortByDistance([0, 0, 99])[0]!.center().z).toBeCloseTo(15, 9);
  expect(() => box.faces().sortBy('Distance')).toThrow('use .sortByDistance(point)');
  expect(() => box.faces().sortBy('color')).toThrow("cannot sort by 'color'");
  expect(() => box.faces().sortBy(5 as never)).toThrow('cannot sort by 5');
});

test('stays a list of shapes when it is filtered, and has all that lists have', () => {
  const faces = Cylinder(5, 10).faces();
  const planar = faces.filter((face) => face.isPlanar);
  expect(planar).toBeInstanceOf(ShapeList);
  expect(planar.top().one().center().z).toBeCloseTo(5, 9);
  expect(faces.planar()).toHaveLength(2);
  expect(faces.bbox().size.z).toBe(10);
  // Two caps and the round side make three faces.
  expect(ShapeList.from(faces)).toHaveLength(3);
  expect(() => faces.one()).toThrow('the list holds 3 shapes, not one');
});

test('finds the holes of a drawing view', () => {
  // Both cylinders are 9 high against a plate of 5, so they cut right through.
  const plate = Box(40, 30, 5).cut(Cylinder(3, 9).translate([8, 0, 0]), Cylinder(5, 9));
  const radii = plate
    .outline()
    .circles()
    .map(({ radius }) => radius);
  expect(radii.toSorted()).toEqual([expect.closeTo(3, 9), expect.closeTo(5, 9)]);
  expect(plate.faces().circles()).toHaveLength(0);
});

test('finds the faces that look in one direction all over', () => {
  const faces = Cylinder(5, 10).faces();
  expect(faces.facing([0, 0, 1]).one().geomType).toBe('plane');
  expect(faces.facing([1, 0, 0])).toHaveLength(0);
  // No angle exceeds 180 degrees, so even the round side passes, although its normals point all
  // ways around.
  expect(faces.facing([1, 0, 0], 180)).toHaveLength(3);
  const mixed = _list([...faces, ...Cylinder(5, 10).edges()]);
  // Edges in a mixed list are passed over rather than refused, which leaves the upper cap.
  expect(mixed.facing(Z)).toHaveLength(1);
});

test('reads planes from whatever has one', () => {
  const box = Box(2, 2, 2);
  expect(_asPlane(box.faces().top()).origin.z).toBeCloseTo(1, 9);
  expect(_asPlane(new Location([1, 2, 3])).origin.toArray()).toEqual([1, 2, 3]);
  expect(_asPlane(Plane.XY)).toBe(Plane.XY);
  expect(() => _asPlane(box)).toThrow('cannot use Part as a plane');
});
