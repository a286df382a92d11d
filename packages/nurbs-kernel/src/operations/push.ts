import type { FaceData } from '../bodies/data.ts';
import type { Point } from '../records.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { Range } from '../surfaces/data.ts';
import { evaluateSurface, type SurfacePoint } from '../surfaces/evaluate.ts';
import {
  combine,
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import type { Bump } from './face-bumps.ts';
import { polesOf, SPANS, splineOfFace, withRoom } from './pole-room.ts';

const HALF_SUPPORT = 2 / (SPANS / 2); // how far a pole of a cubic acts, as a share of the radius

/** A face with a smooth bump around one of its points, which ends at the radius. */
export function pushed(
  face: FaceData,
  at: Point,
  move: Point,
  normal: readonly number[],
  radius: number,
  level: number,
): Bump {
  const { u, v } = closestOnSurface(splineOfFace(face), at);
  const centre = evaluateSurface(face.surface, u, v, 1);
  const across = cross(centre.u, centre.v);
  const area = norm(across);
  if (!(area > 0)) throw invalidInput('the surface has a tip at the point');
  const reaches = [centre.v, centre.u].map((other) => (1.1 * radius * norm(other)) / area);
  const rangeU: Range = [u - reaches[0]!, u + reaches[0]!];
  const rangeV: Range = [v - reaches[1]!, v + reaches[1]!];
  const surface = withRoom(splineOfFace(face), rangeU, rangeV);
  const outward = unit(across);
  const x = perpendicular(outward);
  const y = cross(outward, x);
  const far = (place: Vector) => distance(place, centre.point);
  // How much each pole moves, then the same growing along both directions of the tangent plane.
  const shares = polesOf(surface).map(({ place, corners }): Vector => {
    const share = far(place) / (radius * (1 - HALF_SUPPORT));
    if (share >= 1 || corners.some((corner) => far(corner) > radius)) return [0, 0, 0];
    const height = (1 - share * share) ** (1 + level);
    const aside = subtract(place, centre.point);
    return [height, (height * dot(aside, x)) / radius, (height * dot(aside, y)) / radius];
  });
  const field = evaluateSurface({ ...surface, poles: shares }, u, v, 1);
  const [height, alongX, alongY] = field.point;
  if (!(height > 0)) throw noResult('the radius is too small for the face');
  const [a, b] =
    normal.length === 3
      ? leanFor(unit(normal as unknown as Vector), outward, move, centre, field)
      : [0, 0];
  const lift = subtract(move, scaled(outward, a * alongX + b * alongY));
  const poles = surface.poles.map((pole, index) => {
    const [share, leanX, leanY] = shares[index]!;
    return share === 0 ? pole : combine(pole, share / height, lift, a * leanX + b * leanY, outward);
  });
  return { surface: { ...surface, poles }, isMoved: (pole) => shares[pole]![0] !== 0 };
}

/** How much a bump leans along both directions, so that the surface has the wanted normal at the point. */
function leanFor(
  wanted: Vector,
  outward: Vector,
  move: Vector,
  centre: SurfacePoint,
  field: SurfacePoint,
): [number, number] {
  const [height, alongX, alongY] = field.point;
  const rise = dot(outward, wanted);
  // Both tangents of the new surface are to run square to the normal.
  const rows = (['u', 'v'] as const).map((axis) => {
    const steepness = field[axis][0] / height;
    return [
      rise * (field[axis][1] - steepness * alongX),
      rise * (field[axis][2] - steepness * alongY),
      -dot(centre[axis], wanted) - steepness * dot(move, wanted),
    ] as const;
  });
  const [[a1, b1, c1], [a2, b2, c2]] = rows as [Vector, Vector];
  const determinant = a1 * b2 - a2 * b1;
  return [(c1 * b2 - c2 * b1) / determinant, (a1 * c2 - a2 * c1) / determinant];
}
