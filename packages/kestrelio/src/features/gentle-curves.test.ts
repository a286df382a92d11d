import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { bend, Circle, Cylinder, Rectangle, revolve, Sphere, Spline, sweep, Y } from '../index.ts';

/*
 * Slightly bent solids lie on surfaces that are thousands of times as large. What is made of them must not be taken for
 * empty, at any size: limits for that lie between values that work, so the shapes are random.
 */

const random = createRandom(88);
const between = (low: number, high: number): number => low + ((high - low) * random(1000)) / 1000;

/** A random value that is as likely between 1 and 10 as between 10 and 100. */
const spread = (low: number, high: number): number =>
  Math.exp(between(Math.log(low), Math.log(high)));

/** Solids with their profile's area × the path of its middle. */
const makers = {
  'a sweep along a nearly straight spline'(size: number) {
    const [width, height, length] = [between(1, 4), between(1, 4), between(30, 80)];
    const path = Spline(
      [0, 0, 0],
      [(length / 2) * size, spread(0.02, 2) * size, 0],
      [length * size, 0, 0],
    );
    const solid = sweep(Rectangle(width * size, height * size), path);
    return { solid, volume: width * height * size ** 2 * path.length };
  },
  'a slight bend'(size: number) {
    const [radius, length] = [between(0.5, 2), between(30, 80)];
    const rod = Cylinder(radius * size, length * size).rotate(Y, 90);
    return {
      solid: bend(rod, spread(0.05, 5)),
      volume: Math.PI * radius ** 2 * length * size ** 3,
    };
  },
  'a revolution far from its axis'(size: number) {
    const [radius, reach, angle] = [between(0.5, 2), spread(100, 20_000), spread(0.1, 20)];
    const solid = revolve(Circle(radius * size).translate([reach * size, 0, 0]), Y, angle);
    const path = (reach * angle * Math.PI) / 180;
    return { solid, volume: Math.PI * radius ** 2 * path * size ** 3 };
  },
};

for (const [name, make] of Object.entries(makers)) {
  test(`${name} has its volume at every size`, () => {
    for (let run = 0; run < 12; run += 1) {
      const { solid, volume } = make(spread(0.01, 1000));
      expect(solid.volume / volume).toBeCloseTo(1, 4);
      expect(solid.isValid()).toBe(true);
    }
  });
}

test.each([
  ['in its middle', 0],
  ['elsewhere', 90],
])('a small lens with a face of 2 m radius, whose pole is %s, can be changed', (_, angle) => {
  const blank = Sphere(2000)
    .rotate(Y, angle)
    .translate([0, 0, -1998.5])
    .intersect(Cylinder(5, 10).translate([0, 0, 5]));
  const front = blank.faces().filter((face) => face.geomType === 'sphere');
  const lens = blank.named('Front', { faces: front });
  expect(lens.isValid()).toBe(true);
  const rounded = lens.fillet(lens.edges(), 0.2);
  expect(rounded.check()).toEqual([]);
  expect(rounded.faces().find(({ name }) => name === 'Front')?.geomType).toBe('sphere');
  // A quarter of a disc is left of the square at each rim.
  const ring = (0.2 ** 2 - (Math.PI * 0.2 ** 2) / 4) * 2 * Math.PI * 5;
  expect((lens.volume - rounded.volume) / (2 * ring)).toBeCloseTo(1, 1);
  expect(lens.chamfer(lens.edges(), 0.2).check()).toEqual([]);
  // The hollow is a lens, too, with its faces 0.3 further in.
  expect(lens.volume - lens.shell(0.3).volume).toBeCloseTo(lensVolume(1999.7, 4.7, 0.9), 4);
});

/** The volume of a disc under a cap of a ball. */
function lensVolume(ball: number, radius: number, thickness: number): number {
  const arch = ball - Math.sqrt(ball ** 2 - radius ** 2);
  const cap = (Math.PI * arch * (3 * radius ** 2 + arch ** 2)) / 6;
  return cap + Math.PI * radius ** 2 * (thickness - arch);
}
