import { computeNormal, dot, vectorAt, type Vector } from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import { moveCorners, placeSolid, type Turn } from './kernel.ts';
import { normalOf } from './meshes.ts';
import { placement } from './shapes.ts';
import { mapTurn, unturned } from './turned-solids.ts';

/**
 * Works on a solid as it stood before somebody turned it: where a file rounds the corners of what was turned, faces that
 * touched lie a hair apart. Takes the solid over, and what `work` gives.
 */
export function workUpright(solid: Manifold, work: (upright: Manifold) => Manifold): Manifold {
  const turn = axesOf(solid.getMesh());
  const back = mapTurn((row, axis) => turn[row]![axis]!);
  const upright = moveCorners(placeSolid(solid, placement(...back)), alignCorners);
  solid.delete();
  const worked = work(upright);
  const placed = placeSolid(worked, placement(...turn));
  worked.delete();
  return placed;
}

const SMALL = 0.01; // the share of the largest triangle that says nothing about a file
const SQUARE = 1e-4; // the cosine by which faces may miss a right angle

/**
 * The directions of the largest triangles that are at a right angle to each other, or those of the file. Where some face
 * along an axis of the file, not all of it was turned, and they keep their places.
 */
function axesOf({ vertProperties, triVerts }: Mesh): Turn {
  const cornerAt = (corner: number) => vectorAt(vertProperties, triVerts[corner]!);
  const normals = Array.from({ length: triVerts.length / 3 }, (_, face) =>
    normalOf([cornerAt(face * 3), cornerAt(face * 3 + 1), cornerAt(face * 3 + 2)]),
  );
  const most = normals.reduce((area, normal) => Math.max(area, dot(normal, normal)), 0);
  const isStraight = (normal: Vector) =>
    isAlongAxis(normal) && dot(normal, normal) > SMALL ** 2 * most;
  const weigh = (normal: Vector) => dot(normal, normal) + (isStraight(normal) ? most : 0);
  const heaviest = (one: Vector, other: Vector) => (weigh(other) > weigh(one) ? other : one);
  const first = normals.reduce(heaviest);
  const second = normals
    .filter(
      (normal) => dot(normal, first) ** 2 < SQUARE ** 2 * dot(normal, normal) * dot(first, first),
    )
    .reduce(heaviest, [0, 0, 0]);
  if (dot(second, second) === 0) return unturned;
  const y = normalTo(first, second);
  const x = normalTo(y, first);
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
