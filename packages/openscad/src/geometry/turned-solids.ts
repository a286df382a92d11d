import { doBodiesMeet, dot, type Vector } from '@zorlen/gltf';
import type { Manifold } from 'manifold-3d';
import { freeGeometry } from './cache.ts';
import { intersectSolids } from './intersect.ts';
import {
  placeSolid,
  withoutNoise,
  type GeometryKernel,
  type Point3,
  type SolidGeometry,
  type Turn,
} from './kernel.ts';
import { placement, type Matrix } from './shapes.ts';

export const unturned: Turn = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];

const NOISE = 1e-13; // the share that calculations leave

/** Places a solid, and keeps how it stood before it was turned, apart from moves and sizes. */
export function placeTurned({ solid, upright }: SolidGeometry, matrix: Matrix): SolidGeometry {
  const axes = (upright?.turn ?? unturned).map((axis) => turnVector(matrix, axis));
  const sizes = axes.map((axis) => withoutNoise(Math.hypot(...axis), NOISE));
  const turn = mapTurn((row, at) => withoutNoise(axes[at]![row]! / sizes[at]!, NOISE));
  // What was slanted can't stand upright.
  if (!isSquare(turn) || (!upright && turn.every(isStraight))) {
    return { dimension: 3, solid: placeSolid(solid, matrix) };
  }
  const way = matrix.slice(12, 15) as Point3;
  const move = turn.map((axis) => withoutNoise(dot(axis, way), NOISE * Math.hypot(...way)));
  const [x, y, z] = sizes as Point3;
  const sized = placement([x, 0, 0], [0, y, 0], [0, 0, z], move as Point3);
  return turnSolid(placeSolid(upright?.solid ?? solid, sized), turn);
}

/** Takes over the solid that is to be turned. */
export function turnSolid(upright: Manifold, turn: Turn): SolidGeometry {
  const solid = placeSolid(upright, placement(...turn));
  if (!turn.every(isStraight)) return { dimension: 3, solid, upright: { solid: upright, turn } };
  upright.delete();
  return { dimension: 3, solid };
}

type Combination = 'union' | 'difference' | 'intersection' | 'hull';

/** What solids have in common that are combined as they stood before they were turned. */
const likenesses: readonly ((turn: Turn) => readonly string[])[] = [
  // They differ by quarter turns alone, so that the sides of blocks are parallel.
  (turn) => [turn.map(directionOf).toSorted().join(' ')],
  // Next come those that stand on the same slanted floor.
  (turn) => turn.filter((axis) => !isStraight(axis)).map(directionOf),
];

/**
 * Combines solids. Those that were turned alike, each by itself, are combined as they stood before: once turned, sides that
 * met lie a hair apart. The library would leave gaps and lids there, lose some of the solid later, or give a wrong hull.
 */
export function combineSolids(
  kernel: GeometryKernel,
  kind: Combination,
  solids: readonly SolidGeometry[],
  [likeness, ...others] = likenesses,
): SolidGeometry {
  if (!likeness) {
    const placed = solids.map(({ solid }) => solid);
    return { dimension: 3, solid: combine(kernel, kind, placed) };
  }
  const groups = groupAlike(solids, likeness);
  if (groups.length === 1 && solids[0]!.upright) return combineAlike(kernel, kind, solids);
  const joined: SolidGeometry[] = [];
  const parts = groups.flatMap((some) => {
    if (!some[0]!.upright || (kind !== 'hull' && !doMeet(some))) return some;
    const isTakenOff = kind === 'difference' && some[0] !== solids[0];
    const part = combineAlike(kernel, isTakenOff ? 'union' : kind, some);
    joined.push(part);
    return part;
  });
  const combined = combineSolids(kernel, kind, parts, others);
  for (const part of joined) freeGeometry(part); // after a failure of the library, nothing can be freed
  return combined;
}

function groupAlike(
  solids: readonly SolidGeometry[],
  likeness: (turn: Turn) => readonly string[],
): readonly (readonly SolidGeometry[])[] {
  const groups: SolidGeometry[][] = [];
  const known = new Map<string, SolidGeometry[]>();
  for (const solid of solids) {
    const keys = solid.upright ? likeness(solid.upright.turn) : [];
    const alike = keys.find((key) => known.has(key));
    if (alike !== undefined) {
      known.get(alike)!.push(solid);
      continue;
    }
    const group = [solid];
    groups.push(group);
    for (const key of keys) known.set(key, group);
  }
  return groups;
}

/** Combines solids as they stood before the first of them was turned. */
function combineAlike(
  kernel: GeometryKernel,
  kind: Combination,
  solids: readonly SolidGeometry[],
): SolidGeometry {
  const { turn } = solids[0]!.upright!;
  const alike = solids.map(({ upright }) => {
    const rest = mapTurn((row, at) => withoutNoise(dot(turn[row]!, upright!.turn[at]!), NOISE));
    return placeSolid(upright!.solid, placement(...rest));
  });
  const combined = combine(kernel, kind, alike);
  for (const solid of alike) solid.delete();
  return turnSolid(combined, turn);
}

function combine(kernel: GeometryKernel, kind: Combination, solids: readonly Manifold[]): Manifold {
  return kind === 'intersection'
    ? intersectSolids(kernel, solids)
    : kernel.Manifold[kind]([...solids]);
}

function doMeet(solids: readonly SolidGeometry[]): boolean {
  if (solids.length === 1) return false;
  return doBodiesMeet(solids.map(({ solid }) => ({ ...solid.boundingBox(), volume: 0 })));
}

/** Equal where axes are parallel. */
function directionOf(axis: Vector): string {
  const rounded = axis.map((part) => Math.round(part * 1e10));
  const sign = rounded.find((part) => part !== 0)! < 0 ? -1 : 1;
  return rounded.map((part) => part * sign + 0).join(); // no negative zeros
}

function isStraight(axis: Vector): boolean {
  return axis.every(Number.isInteger);
}

/** Whether the axes are at right angles. Mirroring is as good as turning: both can be taken back. */
function isSquare([x, y, z]: Turn): boolean {
  return [dot(x, y), dot(y, z), dot(z, x)].every((cosine) => Math.abs(cosine) < NOISE);
}

function turnVector(matrix: Matrix, [x, y, z]: Vector): Vector {
  const at = (row: number) => matrix[row]! * x + matrix[row + 4]! * y + matrix[row + 8]! * z;
  return [at(0), at(1), at(2)];
}

export function mapTurn(partAt: (row: number, axis: number) => number): Turn {
  const axisAt = (at: number): Vector => [partAt(0, at), partAt(1, at), partAt(2, at)];
  return [axisAt(0), axisAt(1), axisAt(2)];
}
