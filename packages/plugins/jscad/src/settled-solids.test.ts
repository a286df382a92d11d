/*
 * Checks that overlapping, nested or incomplete bodies become solids that still have the right
 * volume after a Boolean cut. Solids built at the top go straight through `settleSolids`, while
 * others start as the text of an STL or AMF file and go through `read`. The library and the joiner
 * have to be loaded first, because the table rows build their solids while the tests are still
 * being collected.
 */
import { loadBodyJoiner } from '@zorlen/openscad/joined-bodies';
import { expect, test, vi } from 'vitest';
import { makeAssemblies } from '../../../openscad/src/geometry/fixtures/assemblies.ts';
import { loadModeling, type Solid } from './modeling.ts';
import { prepareReading, read } from './required-files.ts';
import { settleSolids } from './settled-solids.ts';

const modeling = await loadModeling();
const joiner = await loadBodyJoiner();
const { booleans, geometries, maths, measurements, primitives } = modeling;
const { geom3 } = geometries;

const block = (size: [number, number, number], x = 0) =>
  primitives.cuboid({ size, center: [x, 0, 0] });
const cube = block([20, 20, 20]);
/**
 * Turned inside out, its faces bound a cavity: half of 10³ is 500, which leaves 4000 - 500 = 3500
 * of the cube's right half.
 */
const hollow = geom3.invert(block([10, 10, 10]));
/**
 * Spans x from 6 to 10, all right of the middle, and stands out of the cube by 5 at both ends: 4 ·
 * 4 · 10 = 160 is added to the cube's 4000.
 */
const post = block([4, 4, 30], 8);
/**
 * Only the lid at z = 10 has no corner below zero, so the filter drops it and leaves a hole with
 * 300 corners.
 */
const cup = geom3.create(
  geom3
    .toPolygons(primitives.cylinder({ radius: 10, height: 20, segments: 300 }))
    .filter(({ vertices }) => vertices.some(([, , z]) => z < 0)),
);
/**
 * Lists the faces side by side without a Boolean, so overlaps, hollows and duplicates stay in the
 * solid for `settleSolids` to deal with.
 */
const inOne = (...solids: Solid[]) => geom3.create(solids.flatMap(geom3.toPolygons));

test.for<[what: string, solids: Solid[], rightOfMiddle: number, hasHoles?: boolean]>([
  ['that overlap', [inOne(cube, post)], 4000 + 160],
  ['that overlap, as solids of their own', [cube, post], 4000 + 160],
  ['with a hollow', [inOne(cube, hollow)], 3500],
  ['with a hollow that is a solid of its own', [cube, hollow], 3500],
  ['with a hollow, inside out', [geom3.invert(inOne(cube, hollow))], 3500],
  ['that are there twice', [inOne(cube, cube)], 4000],
  ['that lack a triangle', [withoutTriangle(cube)], 4000],
  ['that lack a side', [withoutSide(cube)], 4000, true],
  ['that lack a side, inside out', [geom3.invert(withoutSide(cube))], 4000, true],
  ['that lack a lid with many corners', [cup], 150_000 * Math.sin(Math.PI / 150), true],
])('a cut goes through bodies of a file %s', ([, solids, rightOfMiddle, hasHoles = false]) => {
  const tellOfHoles = vi.fn();
  const [solid, ...others] = settleSolids(modeling, solids, joiner, tellOfHoles) as Solid[];
  expect(others).toEqual([]);
  expect(tellOfHoles).toHaveBeenCalledTimes(hasHoles ? 1 : 0);
  // Closing a hole whose corners lie in line can give triangles without area, which must not reach
  // the result.
  expect(solid!.polygons.map(geometries.poly3.measureArea)).not.toContain(0);
  // The block covers x from -40 to 0, so what is left is the half right of the middle.
  const right = booleans.subtract(solid!, block([40, 40, 40], -20));
  expect(measurements.measureVolume(right)).toBeCloseTo(rightOfMiddle, 2);
});

// Has to be done before the tests run, since `read` returns its shapes without a promise.
await prepareReading();

test.for(await makeAssemblies())('$name', ({ file, volume, leftVolume }) => {
  const [solid, ...others] = read('assembly.stl', file) as Solid[];
  expect(others).toEqual([]);
  expect(measurements.measureVolume(solid!)).toBeCloseTo(volume, 1);
  const left = booleans.subtract(solid!, block([50, 100, 100], 25));
  expect(measurements.measureVolume(left)).toBeCloseTo(leftVolume, 1);
});

test('sound solids stay as they are', () => {
  const solids = [cube, block([4, 4, 4], 30)];
  // `expect.unreachable` throws when called, so this also fails if a hole is reported.
  expect(settleSolids(modeling, solids, joiner, expect.unreachable)).toEqual(solids);
});

test('only solids that touch become one', () => {
  // The last block spans x from 10 to 20 and shares a face with the cube. Their volumes add up to
  // 8000 + 4000 whether joined or not, but the area falls from 2400 + 1600 to 3200, which is how
  // `isJoined` tells. The small block starts at x = 28 and stays alone.
  const solids = [cube, block([4, 4, 4], 30), block([10, 20, 20], 15)];
  expect(
    settleSolids(modeling, solids, joiner, expect.unreachable).map((solid) =>
      measurements.measureVolume(solid as Solid),
    ),
  ).toEqual([expect.closeTo(12_000), expect.closeTo(64)]);
});

/** Around the hole, there is another corner in the middle of each edge. */
function withoutSide(solid: Solid): Solid {
  // Each of the other five faces becomes eight triangles around its center, so the rim of the hole
  // has eight edges, in pairs that lie in line.
  const [, ...others] = geom3.toPolygons(solid);
  const between = (from: Vec3, to: Vec3) => maths.vec3.lerp([0, 0, 0], from, to, 0.5);
  const triangles = others.flatMap(({ vertices }) => {
    const center = between(vertices[0]!, vertices[2]!);
    return vertices.flatMap((from, at) => {
      const to = vertices[(at + 1) % vertices.length]!;
      return [
        [center, from, between(from, to)],
        [center, between(from, to), to],
      ];
    });
  });
  return geom3.create(triangles.map((corners) => geometries.poly3.create(corners)));
}

type Vec3 = Solid['polygons'][number]['vertices'][number];

function withoutTriangle(solid: Solid): Solid {
  // Three corners of a square are half of it, so the hole is a single triangle.
  const [first, ...others] = geom3.toPolygons(solid);
  return geom3.create([geometries.poly3.create(first!.vertices.slice(0, 3)), ...others]);
}

test('a file that can’t be read has no shape of the one before it', () => {
  const corners = ['0 0 0', '9 0 0', '0 9 0', '0 0 9'].map((corner) => {
    const [x, y, z] = corner.split(' ');
    return `<vertex><coordinates><x>${x}</x><y>${y}</y><z>${z}</z></coordinates></vertex>`;
  });
  // Each digit is the index of a corner, in an order that makes the side face outwards.
  const sides = ['021', '013', '032', '123'].map(
    ([a, b, c]) => `<triangle><v1>${a}</v1><v2>${b}</v2><v3>${c}</v3></triangle>`,
  );
  const mesh = `<vertices>${corners.join('')}</vertices><volume>${sides.join('')}</volume>`;
  const file = `<amf unit="millimeter"><object id="0"><mesh>${mesh}</mesh></object></amf>`;
  const [solid] = [read('a.amf', file)].flat() as Solid[];
  expect(measurements.measureVolume(solid!)).toBeCloseTo(9 ** 3 / 6);
  // Runs after a successful read on purpose: a shape kept from `a.amf` would come back here
  // instead of the error.
  expect(() => read('b.amf', '<p/>')).toThrow('no valid AMF data');
});
