/*
 * Checks chamfers by the volume they leave, and the prism tools behind them by when they are
 * refused. A tool is built for one edge first and then applied to a part, where a null from either
 * step means that the prism does not fit.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder, type Edge, type Part } from '../index.ts';
import { _appliedBevels, _prismBevel } from './bevels.ts';

const edgeAt = (part: Part, x: number, y: number, z: number): Edge =>
  part.edges().find((edge) => edge.center().isClose([x, y, z], 1e-6))!;

test('a bevel as wide as the face is cut off, where the kernel gives up', () => {
  const part = Box(20, 20, 10);
  const ramp = part.chamfer(edgeAt(part, 10, 0, 5), 10);
  expect(ramp.volume).toBeCloseTo(4000 - 1000, 6);
  expect(ramp.check()).toEqual([]);
});

test('prisms are for edges that end square and meet no other bevel', () => {
  const part = Box(20, 20, 10);
  const [one, next] = [edgeAt(part, 10, 0, 5), edgeAt(part, 0, 10, 5)];
  // The section is a triangle of 2 * 2 / 2 = 2 along an edge of 20. The second edge shares a
  // corner with it, so passing both gives null.
  expect(_prismBevel([one], 0, 2)!.volume).toBeCloseTo(2 * 20, 9);
  expect(_prismBevel([one, next], 0, 2)).toBeNull();
  const slanted = part.chamfer(edgeAt(part, 10, 10, 0), 3, { length2: 5 });
  const rim = slanted
    .edges()
    .find(({ start, end }) => [start, end].every(({ x, z }) => x > 9.99 && z > 4.99))!;
  expect(_prismBevel([rim], 0, 1)).toBeNull();
  const pin = Cylinder(5, 10);
  expect(_prismBevel([...pin.edges()], 0, 1)).toBeNull();
});

test('prisms that would cut something else off with the bevel are not used', () => {
  const plate = Box(20, 20, 4);
  const notched = plate.cut(Box(4, 1, 10).translate([10, 0, 0]));
  const edge = edgeAt(notched, 10, 5.25, 2);
  // The edge runs from y = 0.5 to 10, and the prism overshoots by 0.95 + 1 = 1.95, down to y =
  // -1.45. The notch ends at -0.5.
  const bevel = _prismBevel([edge], 0, 1)!;
  expect(_appliedBevels(notched, [bevel])).toBeNull(); // it reaches over the notch into the edge beyond
  expect(
    _appliedBevels(plate, [_prismBevel([edgeAt(plate, 10, 0, 2)], 0, 1)!])!.volume,
  ).toBeCloseTo(1590, 6);
});
