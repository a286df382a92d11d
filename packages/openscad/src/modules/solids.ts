/*
 * Builds the solids cube, sphere, cylinder and polyhedron from the values of a call. Each `make`
 * first reads its values and gives its warnings, then passes `shapes.made` a name, a string of the
 * parameters and a function that creates the geometry once it gets a kernel. Values that can't
 * bound a solid, such as a size of 0, end as an empty solid instead of reaching the library.
 * Spheres are put together here ring by ring, while cubes and cylinders come from the library.
 */
import { cosDegrees, sinDegrees } from '../geometry/degrees.ts';
import { fragmentsOf, resolutionOf } from '../geometry/fragments.ts';
import type { Geometry, GeometryKernel, Point3 } from '../geometry/kernel.ts';
import { createTriangleMesh } from '../geometry/meshes.ts';
import { createHullOfFaces, createPolyhedron } from '../geometry/polyhedra.ts';
import { ModelFault } from '../language/model-fault.ts';
import {
  axesAt,
  flagAt,
  isVector,
  lengthAt,
  pointNumbers,
  warnOfImpossible,
} from '../values/read-values.ts';
import { isList } from '../values/values.ts';
import type { BuiltInModule, ModuleRequest } from './module-request.ts';

/**
 * With 1000 sides a sphere has 500 rings. The 499 bands between them take 2000 triangles each and
 * the two flat caps 998 each, 999,996 in all.
 */
const MOST_SPHERE_SIDES = 1000; // which gives a million triangles

export const solidModules: Readonly<Record<string, BuiltInModule>> = {
  cube: {
    parameters: ['size', 'center'],
    make(request) {
      const { size: given } = request.values;
      // A single number counts for all three axes, so `cube(10)` becomes [10, 10, 10].
      const size =
        typeof given === 'number' ? [given, given, given] : axesAt(request, 'size', [1, 1, 1]);
      warnOfImpossible(request, size);
      warnOfLostSize(request, 'cube([30, 20, 10])');
      const isCentered = flagAt(request, 'center');
      // The string must hold every value that the function below uses. Without `isCentered`, a
      // centred cube and one in the corner would have the same description.
      return request.run.shapes.made(
        { name: 'cube', parameters: `${size.join()},${isCentered}`, dimension: 3 },
        (kernel) =>
          solid(
            solidUnlessEmpty(kernel, size, () => kernel.Manifold.cube(size as Point3, isCentered)),
          ),
      );
    },
  },

  sphere: {
    parameters: ['r', 'd'],
    unnamed: 1,
    make(request) {
      // `??` replaces only a missing radius. A radius of 0 stays 0 and gives an empty solid, not
      // one of radius 1.
      const radius = radiusAt(request, 'r', 'd') ?? 1;
      warnOfImpossible(request, [radius]);
      const sides = Math.min(MOST_SPHERE_SIDES, fragmentsOf(radius, resolutionOf(request)));
      return request.run.shapes.made(
        { name: 'sphere', parameters: `${radius},${sides}`, dimension: 3 },
        (kernel) =>
          solid(solidUnlessEmpty(kernel, [radius], () => createSphere(kernel, radius, sides))),
      );
    },
  },

  cylinder: {
    parameters: ['h', 'r1', 'r2', 'center', 'r', 'd', 'd1', 'd2'],
    unnamed: 4,
    make(request) {
      const height = lengthAt(request, 'h') ?? 1;
      const both = radiusAt(request, 'r', 'd');
      const [own1, own2] = [radiusAt(request, 'r1', 'd1'), radiusAt(request, 'r2', 'd2')];
      if (both !== undefined && (own1 ?? own2) !== undefined) {
        // "cylinder(h = 10, d = 5,5)" is a cone.
        request.warn(
          'One end gets a radius of its own beside that for both. Decimals have a point: 2.5.',
        );
      }
      // The radius of one end goes before the one for both: r = 5 with r1 = 2 gives 2 at the
      // bottom and 5 at the top.
      const low = own1 ?? both ?? 1;
      const high = own2 ?? both ?? 1;
      warnOfImpossible(request, [height, low, high]);
      const isCentered = flagAt(request, 'center');
      // Both ends share one number of sides, and the wider end decides it.
      const sides = fragmentsOf(Math.max(low, high), resolutionOf(request));
      // The two radii are checked by their sum: 0 and 5 give 5, which is built, while 0 and 0 give
      // 0, which is empty. An infinite radius makes the sum infinite and is left out too.
      return request.run.shapes.made(
        {
          name: 'cylinder',
          parameters: `${height},${low},${high},${sides},${isCentered}`,
          dimension: 3,
        },
        (kernel) =>
          solid(
            // One radius may be 0, as at the tip of a cone. With a negative one, as in r1 = -1 and r2 = 5, nothing is left.
            solidUnlessEmpty(kernel, [height, Math.min(low, high) < 0 ? 0 : low + high], () =>
              createCylinder(kernel, { height, low, high, sides, isCentered }),
            ),
          ),
      );
    },
  },

  polyhedron: {
    parameters: ['points', 'faces', 'convexity', 'triangles'],
    make: makePolyhedron,
  },
};

function solid(manifold: Extract<Geometry, { dimension: 3 }>['solid']): Geometry {
  return { dimension: 3, solid: manifold };
}

/** Sizes that are no lengths give a solid without volume. */
function solidUnlessEmpty(
  { Manifold }: GeometryKernel,
  sizes: readonly number[],
  create: () => Extract<Geometry, { dimension: 3 }>['solid'],
) {
  // NaN fails both comparisons, so it is caught like 0, negative and infinite sizes. `create`
  // isn't called then, and the union of nothing stands for the empty solid.
  return sizes.every((size) => size > 0 && size < Infinity) ? create() : Manifold.union([]);
}

/** `square(30, 20)` is a square of 30 mm, as the second number only tells whether it is centred. People write 1 for true. */
export function warnOfLostSize({ values, warn }: ModuleRequest, example: string): void {
  const { size, center } = values;
  if (typeof size !== 'number' || typeof center !== 'number') return;
  // 1 passes as a way to write true. Two equal numbers pass as well, since `cube(10, 10)` has the
  // size that was meant anyway.
  if (center > 1 && center !== size) {
    warn(`Only the first number counts. Several sizes need brackets, as in ${example}.`);
  }
}

/**
 * The diameter wins over the radius: d = 4 beside r = 5 warns and gives 2. The result is undefined
 * if neither is there, so that callers can choose their own default.
 */
export function radiusAt(
  request: ModuleRequest,
  radius: string,
  diameter: string,
): number | undefined {
  const across = lengthAt(request, diameter);
  if (across === undefined) return lengthAt(request, radius);
  // Looks at the value as it was given, so that even a radius that is no length gets the warning.
  if (request.values[radius] !== undefined) {
    request.warn(`"${radius}" has no effect beside "${diameter}".`);
  }
  return across / 2;
}

interface Cylinder {
  readonly height: number;
  readonly low: number;
  readonly high: number;
  readonly sides: number;
  readonly isCentered: boolean;
}

function createCylinder({ Manifold }: GeometryKernel, cylinder: Cylinder) {
  const { height, low, high, sides, isCentered } = cylinder;
  // After this line `low` is 0 and `high` is above 0, because the caller lets neither negative
  // radii nor two zeros through.
  if (low > 0) return Manifold.cylinder(height, low, high, sides, isCentered);
  // The library wants a radius at the bottom: a cone that stands on its tip is turned over.
  const cone = Manifold.cylinder(height, high, 0, sides, isCentered);
  // Mirroring takes a cone of height 10 from 0..10 to -10..0, so it has to be lifted by its
  // height. A centred one covers -5..5 before and after, and stays where it is.
  const turned = cone.mirror([0, 0, 1]);
  const placed = isCentered ? turned : turned.translate([0, 0, height]);
  // These solids live in the memory of the WebAssembly library, which isn't freed by itself.
  // `turned` may only go if the translation made another solid, or the result itself would be
  // deleted.
  cone.delete();
  if (placed !== turned) turned.delete();
  return placed;
}

/** Rings between the poles, which themselves are cut off. */
function createSphere(kernel: GeometryKernel, radius: number, sides: number) {
  const rings = Math.floor((sides + 1) / 2);
  const around = Array.from({ length: sides }, (_, side) => (360 * side) / sides);
  const circle = around.map((angle) => [cosDegrees(angle), sinDegrees(angle)] as const);
  const positions = new Float32Array(rings * sides * 3);
  const triangles: number[] = [];
  for (let ring = 0; ring < rings; ring += 1) {
    // Rings lie half a step away from the poles. With 4 sides there are 2 rings, at 45° and 135°,
    // so a radius of 3 reaches only 2.12 in height.
    const polar = (180 * (ring + 0.5)) / rings;
    const distance = radius * sinDegrees(polar);
    const height = radius * cosDegrees(polar);
    const first = ring * sides;
    for (const [side, [x, y]] of circle.entries()) {
      positions.set([distance * x, distance * y, height], (first + side) * 3);
      const [here, next] = [first + side, first + ((side + 1) % sides)];
      // Two triangles fill the gap to the same side of the ring above, which the first ring
      // doesn't have. Their corners run anticlockwise seen from outside, and the remainder in
      // `next` closes the ring.
      if (ring > 0) triangles.push(here - sides, here, next, here - sides, next, next - sides);
    }
  }
  // A fan from the first vertex of the top and bottom rings closes the sphere with flat caps. The
  // lower fan runs the other way round, so that it faces down.
  const last = (rings - 1) * sides;
  for (let side = 2; side < sides; side += 1) {
    triangles.push(0, side - 1, side, last, last + side, last + side - 1);
  }
  return createTriangleMesh(kernel, { positions, triangles: Uint32Array.from(triangles) });
}

/**
 * Checks the form of both lists before anything is built, and gives a warning and no shape if one
 * is wrong. The same mesh then makes two shapes: one for use in a hull, which tells of no faults,
 * and the polyhedron itself, whose faults are reported with the place of the call.
 */
function makePolyhedron(request: ModuleRequest) {
  const { values, warn, run, at, entryCall } = request;
  const { points } = values;
  // `triangles` counts only where `faces` is missing.
  const given = values['faces'] ?? values['triangles'];
  if (!isList(points) || !points.every((point) => isVector(point) && point.length === 3)) {
    warn('"points" must be a list of points in space.');
    return undefined;
  }
  if (!isList(given) || !given.every((face) => isVector(face))) {
    warn('"faces" must be a list of lists of point numbers.');
    return undefined;
  }
  const faces = given.map((face) => pointNumbers(request, 'A face', face, points.length));
  const parameters = JSON.stringify([points, faces]);
  const mesh = { points: points as Point3[], faces };
  const forHull = run.shapes.made(
    { name: 'polyhedron for a hull', parameters, dimension: 3 },
    (kernel) => solid(createHullOfFaces(kernel, mesh)),
  );
  return run.shapes.made(
    { name: 'polyhedron', parameters, dimension: 3, forHull },
    (kernel, _children, tell) =>
      solid(
        createPolyhedron(kernel, mesh, (fault) => tell(new ModelFault(fault, at, { entryCall }))),
      ),
  );
}
