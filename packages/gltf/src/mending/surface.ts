import { cross, dot, subtract, vectorAt } from '../vectors.ts';

/** A place that can be changed. */
export type Point = [x: number, y: number, z: number];

/** Triangles that share their corners. */
export interface Surface {
  /** x, y and z of each corner. */
  readonly positions: Float32Array;
  /** Three corners for each triangle, counter-clockwise as seen from outside. */
  readonly triangles: Uint32Array;
}

/** A surface whose corners have all the digits that were calculated, not only those that files keep. */
export interface ExactSurface extends Omit<Surface, 'positions'> {
  readonly positions: Float64Array;
}

/** Three corners for each triangle, one after the other. */
export function separateCorners({ positions, triangles }: Surface): Float32Array {
  const corners = new Float32Array(triangles.length * 3);
  for (const [at, corner] of triangles.entries()) {
    corners.set(positions.subarray(corner * 3, corner * 3 + 3), at * 3);
  }
  return corners;
}

/** One surface of several, in which each keeps its own corners. */
export function joinSurfaces(surfaces: readonly Surface[]): Surface {
  const sum = (lengths: readonly number[]) => lengths.reduce((one, other) => one + other, 0);
  const positions = new Float32Array(sum(surfaces.map((one) => one.positions.length)));
  const triangles = new Uint32Array(sum(surfaces.map((one) => one.triangles.length)));
  let [place, corner] = [0, 0];
  for (const one of surfaces) {
    positions.set(one.positions, place);
    triangles.set(
      one.triangles.map((at) => at + place / 3),
      corner,
    );
    place += one.positions.length;
    corner += one.triangles.length;
  }
  return { positions, triangles };
}

const ASKEW = [0.48, 0.6, 0.64] as const;

/**
 * How far a corner lies along a direction that hardly any wall is square to. Of all corners of a wall, few are then at the
 * same place, and hardly any body has the places of its mirror image.
 */
export function placeOf(positions: Float32Array, corner: number): number {
  const [x, y, z] = ASKEW;
  const at = corner * 3;
  return positions[at]! * x + positions[at + 1]! * y + positions[at + 2]! * z;
}

/** The longest side of the box around the corners. */
export function sizeOf(surface: Pick<Surface, 'positions'>): number {
  const { min, max } = boxOf(surface);
  return Math.max(...max.map((most, axis) => most - min[axis]!));
}

export function boxOf({ positions }: Pick<Surface, 'positions'>): { min: Point; max: Point } {
  const min: Point = [Infinity, Infinity, Infinity];
  const max: Point = [-Infinity, -Infinity, -Infinity];
  for (const [at, coordinate] of positions.entries()) {
    min[at % 3] = Math.min(min[at % 3]!, coordinate);
    max[at % 3] = Math.max(max[at % 3]!, coordinate);
  }
  return { min, max };
}

/** The volume holds as far as the faces nearly enclose one. It is the same wherever they stand. */
export function measureSurface({ positions, triangles }: Surface): {
  readonly area: number;
  readonly volume: number;
} {
  let [area, volume] = [0, 0];
  const { min, max } = boxOf({ positions });
  const middle = min.map((least, axis) => (least + max[axis]!) / 2) as Point;
  const cornerAt = (corner: number) => subtract(vectorAt(positions, triangles[corner]!), middle);
  for (let corner = 0; corner < triangles.length; corner += 3) {
    const [a, b, c] = [cornerAt(corner), cornerAt(corner + 1), cornerAt(corner + 2)];
    const normal = cross(subtract(b, a), subtract(c, a));
    area += Math.hypot(...normal) / 2;
    volume += dot(a, normal) / 6;
  }
  return { area, volume };
}
