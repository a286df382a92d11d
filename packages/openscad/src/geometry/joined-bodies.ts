import {
  computeNormal,
  doBodiesMeet,
  doBoxesMeet,
  findOpposites,
  type ExactSurface,
  type Surface,
  type Vector,
} from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import { bodiesOf } from './bodies.ts';
import {
  abandonGeometryKernel,
  loadGeometryKernel,
  moveCorners,
  placeSolid,
  type Point3,
} from './kernel.ts';
import { createFileMesh, joinedTriangles, normalOf, OpenMeshError } from './meshes.ts';
import { settleBodies } from './settled-bodies.ts';

/** Gives bodies that touch or overlap as one closed surface. Undefined where none do, or where faces are missing. */
export type JoinBodies = (surface: Surface) => ExactSurface | undefined;

/** For other kernels. After a failure the library starts anew, so ask for this before each use. */
export async function loadBodyJoiner(): Promise<JoinBodies> {
  const kernel = await loadGeometryKernel();
  return (surface) => {
    try {
      const written = createFileMesh(kernel, surface);
      const bodies = bodiesOf(written.getMesh()); // in the surface, those with a corner in common are one
      const areAlike = bodies.every(({ volume }) => volume > 0 === bodies[0]!.volume > 0);
      if (areAlike && !doBodiesMeet(bodies) && findOpposites(surface.triangles)) {
        written.delete();
        return undefined;
      }
      const joined = workUpright(written, (upright) =>
        withoutSeams(settleBodies(kernel, upright, doBoxesMeet)),
      );
      const triangles = joinedTriangles(joined.getMesh());
      return { positions: takeCorners(joined), triangles };
    } catch (error) {
      if (!(error instanceof OpenMeshError)) abandonGeometryKernel(); // such as a full memory
      return undefined;
    }
  };
}

/**
 * The corners in the order of the solid's mesh, but with all their digits: with the seven that it has, JSCAD cuts some
 * turned bodies wrongly. Takes the solid over.
 */
function takeCorners(solid: Manifold): Float64Array {
  let corners = new Float64Array();
  moveCorners(solid, (coordinates) => (corners = coordinates.slice())).delete();
  return corners;
}

/**
 * Works on a solid as it stood before somebody turned it: where a file rounds the corners of what was turned, faces that
 * touched lie a hair apart. Takes the solid over, and what `work` gives.
 */
function workUpright(solid: Manifold, work: (upright: Manifold) => Manifold): Manifold {
  const [x, y, z] = axesOf(solid.getMesh());
  const columns = [0, 1, 2].flatMap((axis) => [x[axis]!, y[axis]!, z[axis]!, 0]);
  const upright = moveCorners(placeSolid(solid, [...columns, 0, 0, 0, 1]), alignCorners);
  solid.delete();
  const worked = work(upright);
  const placed = placeSolid(worked, [...x, 0, ...y, 0, ...z, 0, 0, 0, 0, 1]);
  worked.delete();
  return placed;
}

const SQUARE = 1e-4; // the cosine by which faces may miss a right angle

/** The directions of the largest triangles that are at a right angle to each other, or those of the file. */
function axesOf({ vertProperties, triVerts }: Mesh): readonly [x: Vector, y: Vector, z: Vector] {
  const cornerAt = (corner: number): Point3 => {
    const at = triVerts[corner]! * 3;
    return [vertProperties[at]!, vertProperties[at + 1]!, vertProperties[at + 2]!];
  };
  const normals = Array.from({ length: triVerts.length / 3 }, (_, face) =>
    normalOf([cornerAt(face * 3), cornerAt(face * 3 + 1), cornerAt(face * 3 + 2)]),
  ).toSorted((one, other) => dot(other, other) - dot(one, one));
  const largest = normals[0]!;
  const second = normals.find(
    (normal) =>
      dot(normal, largest) ** 2 < SQUARE ** 2 * dot(normal, normal) * dot(largest, largest),
  );
  const y = second ? normalTo(largest, second) : ([0, 1, 0] as const);
  const x = second ? normalTo(y, largest) : ([1, 0, 0] as const);
  return [x, y, normalTo(x, y)];
}

function dot(one: Vector, other: Vector): number {
  return one[0] * other[0] + one[1] * other[1] + one[2] * other[2];
}

function normalTo(one: Vector, other: Vector): Vector {
  return computeNormal(other, [0, 0, 0], one);
}

const ROUNDED = 4e-7; // the share of its size by which a file may round a corner

/** Gives corners that lie a hair apart along an axis the same place on it. */
function alignCorners(coordinates: Float64Array): void {
  const size = coordinates.reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  for (const axis of [0, 1, 2]) {
    const places = coordinates.filter((_, at) => at % 3 === axis);
    const inOrder = Uint32Array.from(places.keys()).toSorted((a, b) => places[a]! - places[b]!);
    let last = -Infinity;
    for (const corner of inOrder) {
      if (places[corner]! - last > ROUNDED * size) last = places[corner]!;
      coordinates[corner * 3 + axis] = last;
    }
  }
}

const SAME = 1e-6; // the share by which the volume may change

/** Joins triangles of several bodies where they lie in one plane. Takes the solid over. */
function withoutSeams(solid: Manifold): Manifold {
  const original = solid.asOriginal();
  const simple = original.simplify();
  original.delete();
  const volume = solid.volume();
  const isSame = Math.abs(simple.volume() - volume) <= SAME * volume; // the library can lose much
  (isSame ? solid : simple).delete();
  return isSame ? simple : solid;
}
