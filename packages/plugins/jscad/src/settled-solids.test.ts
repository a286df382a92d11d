import { expect, test } from 'vitest';
import { loadModeling, type Solid } from './modeling.ts';
import { settleSolids } from './settled-solids.ts';

const modeling = await loadModeling();
const { booleans, geometries, measurements, primitives } = modeling;
const { geom3 } = geometries;

const block = (size: [number, number, number], x = 0) =>
  primitives.cuboid({ size, center: [x, 0, 0] });
const cube = block([20, 20, 20]);
const hollow = geom3.invert(block([10, 10, 10]));
const post = block([4, 4, 30], 8);
const inOne = (...solids: Solid[]) => geom3.create(solids.flatMap(geom3.toPolygons));

test.for<[what: string, solids: Solid[], rightOfMiddle: number]>([
  ['that overlap', [inOne(cube, post)], 4000 + 160],
  ['that overlap, as solids of their own', [cube, post], 4000 + 160],
  ['with a hollow', [inOne(cube, hollow)], 3500],
  ['with a hollow that is a solid of its own', [cube, hollow], 3500],
  ['with a hollow, inside out', [geom3.invert(inOne(cube, hollow))], 3500],
  ['that are there twice', [inOne(cube, cube)], 4000],
  ['that lack a triangle', [withoutTriangle(cube)], 4000],
])('a cut goes through bodies of a file %s', ([, solids, rightOfMiddle]) => {
  const [solid, ...others] = settleSolids(modeling, solids) as Solid[];
  expect(others).toEqual([]);
  const right = booleans.subtract(solid!, block([40, 40, 40], -20));
  expect(measurements.measureVolume(right)).toBeCloseTo(rightOfMiddle, 2);
});

test('sound solids stay as they are', () => {
  const solids = [cube, block([4, 4, 4], 30)];
  expect(settleSolids(modeling, solids)).toEqual(solids);
});

function withoutTriangle(solid: Solid): Solid {
  const [first, ...others] = geom3.toPolygons(solid);
  return geom3.create([geometries.poly3.create(first!.vertices.slice(0, 3)), ...others]);
}
