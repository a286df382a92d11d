import type { BuiltInModule } from '../evaluation/built-in-modules.ts';
import { cosDegrees, sinDegrees } from '../evaluation/degrees.ts';
import type { ModuleRequest } from '../evaluation/modules.ts';
import { flagAt, isVector, numberAt, sizesAt } from '../evaluation/read-values.ts';
import { isList } from '../evaluation/values.ts';
import type { Geometry, GeometryKernel, Point3 } from '../geometry/kernel.ts';
import { createMesh, OpenMeshError } from '../geometry/meshes.ts';
import { ModelFault } from '../evaluation/run.ts';
import { fragmentsOf, resolutionOf } from './fragments.ts';

export const solidModules: Readonly<Record<string, BuiltInModule>> = {
  cube: {
    parameters: ['size', 'center'],
    make(request) {
      const size = sizesAt(request, 'size', 3) ?? [1, 1, 1];
      const isCentered = flagAt(request, 'center');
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
    make(request) {
      const radius = radiusAt(request, 'r', 'd') ?? 1;
      const sides = fragmentsOf(radius, resolutionOf(request));
      return request.run.shapes.made(
        { name: 'sphere', parameters: `${radius},${sides}`, dimension: 3 },
        (kernel) =>
          solid(solidUnlessEmpty(kernel, [radius], () => createSphere(kernel, radius, sides))),
      );
    },
  },

  cylinder: {
    parameters: ['h', 'r1', 'r2', 'center', 'r', 'd', 'd1', 'd2'],
    make(request) {
      const height = numberAt(request, 'h') ?? 1;
      const both = radiusAt(request, 'r', 'd');
      const low = radiusAt(request, 'r1', 'd1') ?? both ?? 1;
      const high = radiusAt(request, 'r2', 'd2') ?? both ?? 1;
      const isCentered = flagAt(request, 'center');
      const sides = fragmentsOf(Math.max(low, high), resolutionOf(request));
      return request.run.shapes.made(
        {
          name: 'cylinder',
          parameters: `${height},${low},${high},${sides},${isCentered}`,
          dimension: 3,
        },
        (kernel) =>
          solid(
            solidUnlessEmpty(kernel, [height, Math.max(low, high), low + 1, high + 1], () =>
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
  return sizes.every((size) => size > 0 && size < Infinity) ? create() : Manifold.union([]);
}

export function radiusAt(
  request: ModuleRequest,
  radius: string,
  diameter: string,
): number | undefined {
  const across = numberAt(request, diameter);
  return across === undefined ? numberAt(request, radius) : across / 2;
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
  if (low > 0) return Manifold.cylinder(height, low, high, sides, isCentered);
  // The library wants a radius at the bottom: a cone that stands on its tip is turned over.
  const cone = Manifold.cylinder(height, high, 0, sides, isCentered);
  const turned = cone.mirror([0, 0, 1]);
  const placed = isCentered ? turned : turned.translate([0, 0, height]);
  cone.delete();
  if (placed !== turned) turned.delete();
  return placed;
}

/** Rings between the poles, which themselves are cut off. */
function createSphere(kernel: GeometryKernel, radius: number, sides: number) {
  const rings = Math.floor((sides + 1) / 2);
  const points: Point3[] = [];
  for (let ring = 0; ring < rings; ring += 1) {
    const polar = (180 * (ring + 0.5)) / rings;
    for (let side = 0; side < sides; side += 1) {
      const around = (360 * side) / sides;
      const distance = radius * sinDegrees(polar);
      points.push([
        distance * cosDegrees(around),
        distance * sinDegrees(around),
        radius * cosDegrees(polar),
      ]);
    }
  }
  const faces = [
    Array.from({ length: sides }, (_, side) => side),
    Array.from({ length: sides }, (_, side) => rings * sides - 1 - side),
  ];
  for (let ring = 1; ring < rings; ring += 1) {
    for (let side = 0; side < sides; side += 1) {
      const next = (side + 1) % sides;
      const upper = (ring - 1) * sides;
      const lower = ring * sides;
      faces.push([upper + side, lower + side, lower + next, upper + next]);
    }
  }
  return createMesh(kernel, points, faces);
}

function makePolyhedron(request: ModuleRequest) {
  const { values, warn, run, at } = request;
  const { points } = values;
  const faces = values['faces'] ?? values['triangles'];
  if (!isList(points) || !points.every((point) => isVector(point) && point.length === 3)) {
    warn('"points" must be a list of points in space.');
    return undefined;
  }
  if (!isList(faces) || !faces.every((face) => isVector(face))) {
    warn('"faces" must be a list of lists of point numbers.');
    return undefined;
  }
  const stray = faces.flat().find((index) => !(Number(index) in points));
  if (stray !== undefined) {
    warn(`A face names the point ${String(stray)}, but there are ${points.length}.`);
    return undefined;
  }
  return run.shapes.made(
    { name: 'polyhedron', parameters: JSON.stringify([points, faces]), dimension: 3 },
    (kernel) => {
      // Faces are written clockwise as seen from outside.
      const outward = faces.map((face) => (face as number[]).toReversed());
      try {
        return solid(createMesh(kernel, points as Point3[], outward));
      } catch (error) {
        if (!(error instanceof OpenMeshError)) throw error;
        throw new ModelFault(`The faces of this polyhedron ${error.message}`, at);
      }
    },
  );
}
