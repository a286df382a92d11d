import type { MeshoptSimplifier } from 'meshoptimizer';
import { invalidInput } from '../runtime/failures.ts';
import { dot, subtract, unit, type Vector } from '../vectors.ts';
import { middleOf } from './overlap.ts';
import { CROWDED, countOpenEdges, endOf, partnersOf } from './sides.ts';
import { normalsOf, pointOf } from './triangles.ts';
import { cornersOf, usefulTriangles } from './useful-triangles.ts';
import { mergedPoints } from './weld.ts';

export type Simplifier = typeof MeshoptSimplifier;

/** Starts the library that thins meshes. */
export async function startSimplifier(): Promise<Simplifier> {
  const { MeshoptSimplifier: simplifier } = await import('meshoptimizer');
  await simplifier.ready;
  return simplifier;
}

/**
 * The mesh without a share of its points; those that stay don't move. Open borders stay as they are, and so do corners:
 * places where an edge sharper than `angle` (degrees) ends, or bends as sharply itself.
 */
export function decimate(
  simplifier: Simplifier,
  vertices: Float64Array,
  triangles: Uint32Array,
  fraction: number,
  angle: number,
): { vertices: Float64Array; triangles: Uint32Array } {
  if (!(fraction >= 0 && fraction < 1)) throw invalidInput('the share to remove is from 0 to 1');
  const merged = mergedPoints(vertices);
  const corners = triangles.map((point) => merged[point]!);
  const [x, y, z] = middleOf({ points: vertices });
  // The library works in single precision, which is finest around the origin.
  const places = Float32Array.from(vertices, (value, at) => value - [x, y, z][at % 3]!);
  const target = 3 * Math.max(4, Math.round((triangles.length / 3) * (1 - fraction)));
  const locked = sharpCorners(vertices, corners, angle);
  const openEdges = countOpenEdges(corners);
  for (let run = 1; ; run += 1) {
    const [simplified] = simplifier.simplifyWithAttributes(
      corners,
      places,
      3,
      new Float32Array(vertices.length / 3),
      1,
      [0],
      locked,
      Math.min(target, corners.length),
      1,
      ['LockBorder'],
    );
    const thinned = hasOpenEdges(simplified, openEdges) ? simplified : withoutFolds(simplified);
    const isDone = run === MOST_RUNS || hasOpenEdges(thinned, openEdges);
    const crowded = isDone ? new Set<number>() : crowdedPoints(thinned);
    if (crowded.size === 0) return compact(vertices, thinned);
    lockAround(crowded, corners, locked);
  }
}

const MOST_RUNS = 4; // two were enough for all of 1,900 round parts

const hasOpenEdges = (triangles: Uint32Array, count: number): boolean =>
  countOpenEdges(triangles) === count;

/** The library at times folds two triangles onto each other, so that one of their sides belongs to four. */
const withoutFolds = (triangles: Uint32Array): Uint32Array =>
  cornersOf(triangles, usefulTriangles(triangles));

/** The ends of sides that more than two triangles share. */
const crowdedPoints = (triangles: Uint32Array): Set<number> =>
  new Set(
    Array.from(partnersOf(triangles)).flatMap((partner, side) =>
      partner === CROWDED ? [triangles[side]!, endOf(triangles, side)] : [],
    ),
  );

/** Marks the points with a 1, and those that share a triangle with them. */
function lockAround(points: ReadonlySet<number>, triangles: Uint32Array, locked: Uint8Array): void {
  for (let at = 0; at < triangles.length; at += 3) {
    const corners = triangles.subarray(at, at + 3);
    if (!corners.some((corner) => points.has(corner))) continue;
    for (const corner of corners) locked[corner] = 1;
  }
}

/** Only the points that triangles use, in their order. */
export function compact(
  vertices: Float64Array,
  triangles: Uint32Array,
): { vertices: Float64Array; triangles: Uint32Array } {
  const numbers = new Int32Array(vertices.length / 3).fill(-1);
  for (const point of triangles) numbers[point] = 0;
  let count = 0;
  for (let point = 0; point < numbers.length; point += 1) {
    if (numbers[point] === 0) numbers[point] = count++;
  }
  const used = new Float64Array(3 * count);
  for (const [point, number] of numbers.entries()) {
    if (number >= 0) used.set(vertices.subarray(3 * point, 3 * point + 3), 3 * number);
  }
  return { vertices: used, triangles: triangles.map((point) => numbers[point]!) };
}

/** Marks each point that has to stay with a 1. */
function sharpCorners(vertices: Float64Array, triangles: Uint32Array, angle: number): Uint8Array {
  const count = vertices.length / 3;
  const least = Math.cos((angle * Math.PI) / 180);
  const normals = normalsOf(vertices, triangles);
  const isSharp = (a: number, b: number) => {
    const [i, j] = [3 * a, 3 * b];
    return (
      normals[i]! * normals[j]! +
        normals[i + 1]! * normals[j + 1]! +
        normals[i + 2]! * normals[j + 2]! <
      least
    );
  };
  const sharp = new Map<number, number[]>();
  for (const [side, partner] of partnersOf(triangles).entries()) {
    if (partner < side || !isSharp(Math.floor(partner / 3), Math.floor(side / 3))) continue;
    const [from, to] = [triangles[side]!, endOf(triangles, side)];
    sharp.getOrInsertComputed(from, () => []).push(to);
    sharp.getOrInsertComputed(to, () => []).push(from);
  }
  const locked = new Uint8Array(count);
  for (const [point, ends] of sharp) {
    const here = pointOf(vertices, point);
    const [back, on] = ends.map((end): Vector => unit(subtract(pointOf(vertices, end), here)));
    if (ends.length !== 2 || -dot(back!, on!) < least) locked[point] = 1;
  }
  return locked;
}
