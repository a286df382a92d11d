import { expect, test } from 'vitest';
import { Box, CenterArc, Cylinder, Line, type Part, Plane, Sphere } from '../index.ts';

const cube = () => Box(10, 10, 10);
const top = (part: Part) => part.faces().filter((face) => face.normalAt().z > 0.5);
const ring = (z: number) => CenterArc([0, 0], 3, 0, 360, Plane.XY.offset(z));

test('divides faces along curves and leaves the solid as it was', () => {
  const drawn = cube().imprint(ring(5));
  expect(drawn.faces()).toHaveLength(7);
  expect(drawn.volume).toBeCloseTo(1000);
  expect(drawn.isValid()).toBe(true);
  expect(top(drawn).sortBy('area')[0]!.area).toBeCloseTo(9 * Math.PI, 6);
});

test('moves curves onto a part, to all faces or to the first ones', () => {
  expect(
    cube()
      .imprint(ring(20), { direction: [0, 0, -1] })
      .faces(),
  ).toHaveLength(8);
  const first = cube().imprint(ring(20), { direction: [0, 0, -1], nearest: true });
  expect(first.faces()).toHaveLength(7);
  expect(top(first)).toHaveLength(2);
  expect(() => cube().imprint(ring(20), { direction: [0, 0, 1] })).toThrow(
    'imprint: the curves, moved along the direction, miss the part',
  );
  expect(() => cube().imprint(Line([0, 0, 5], [1, 0, 5]))).toThrow(
    'imprint: the curves split no face',
  );
  expect(() => cube().imprint(ring(6))).toThrow('imprint: the curves must lie on the faces');
});

test('divides faces where another body crosses them', () => {
  const drawn = cube().imprint(Cylinder(2, 30));
  expect(drawn.faces()).toHaveLength(8);
  expect(drawn.volume).toBeCloseTo(1000);
  expect(cube().imprint(Sphere(1)).faces()).toHaveLength(6);
  expect(cube()._imprinted(cube().translate([10, 0, 0]))).toBeNull();
  expect(() => cube().imprint(5 as never)).toThrow('imprint takes curves or a body, not a number');
});
