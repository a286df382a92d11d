import { computeNormal, dot, type Vector } from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import { moveCorners, placeSolid, type Point3 } from './kernel.ts';
import { normalOf } from './meshes.ts';

/**
 * Works on a solid as it stood before somebody turned it: where a file rounds the corners of what was turned, faces that
 * touched lie a hair apart. Takes the solid over, and what `work` gives.
 */
export function workUpright(solid: Manifold, work: (upright: Manifold) => Manifold): Manifold {
  const [x, y, z] = axesOf(solid.getMesh());
  const columns = [0, 1, 2].flatMap((axis) => [x[axis]!, y[axis]!, z[axis]!, 0]);
  const upright = moveCorners(placeSolid(solid, [...columns, 0, 0, 0, 1]), alignCorners);
  solid.delete();
  const worked = work(upright);
  const placed = placeSolid(worked, [...x, 0, ...y, 0, ...z, 0, 0, 0, 0, 1]);
  worked.delete();
  return placed;
}

const SMALL = 0.01; // the share of the largest triangle that says nothing about a file
const SQUARE = 1e-4; // the cosine by which faces may miss a right angle

/**
 * The directions of the largest triangles that are at a right angle to each other, or those of the file. Where some face
 * along an axis of the file, not all of it was turned, and they keep their places.
 */
function axesOf({ vertProperties, triVerts }: Mesh): readonly [x: Vector, y: Vector, z: Vector] {
  const cornerAt = (corner: number): Point3 => {
    const at = triVerts[corner]! * 3;
    return [vertProperties[at]!, vertProperties[at + 1]!, vertProperties[at + 2]!];
  };
  const normals = Array.from({ length: triVerts.length / 3 }, (_, face) =>
    normalOf([cornerAt(face * 3), cornerAt(face * 3 + 1), cornerAt(face * 3 + 2)]),
  );
  const most = normals.reduce((area, normal) => Math.max(area, dot(normal, normal)), 0);
  const isStraight = (normal: Point3) =>
    isAlongAxis(normal) && dot(normal, normal) > SMALL ** 2 * most;
  const weigh = (normal: Point3) => dot(normal, normal) + (isStraight(normal) ? most : 0);
  const heaviest = (one: Point3, other: Point3) => (weigh(other) > weigh(one) ? other : one);
  const first = normals.reduce(heaviest);
  const second = normals
    .filter(
      (normal) => dot(normal, first) ** 2 < SQUARE ** 2 * dot(normal, normal) * dot(first, first),
    )
    .reduce(heaviest, [0, 0, 0]);
  const isFound = dot(second, second) > 0;
  const y = isFound ? normalTo(first, second) : ([0, 1, 0] as const);
  const x = isFound ? normalTo(y, first) : ([1, 0, 0] as const);
  return [x, y, normalTo(x, y)];
}

export function isTurned(mesh: Mesh): boolean {
  return !axesOf(mesh).every(isAlongAxis);
}

function isAlongAxis(direction: Vector): boolean {
  return direction.filter((part) => part !== 0).length === 1;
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
