import type { Curve } from '../../curves/data.ts';
import type { Frame, Sphere } from '../../surfaces/data.ts';
import { cross, distance, dot, norm, subtract, type Vector } from '../../vectors.ts';
import type { Rim } from '../rims.ts';
import { closedRims, leftOf, pathsOf, pointsAlong } from './rims.ts';
import { clearTurns, largest, wrapped } from './turns.ts';

type Edges = readonly { readonly curve: Curve; readonly start: number; readonly end: number }[];

/** A face that has to be cut out of a whole ball: it is what lies to the left of its rims. */
export interface BallPiece {
  readonly area: number;
  /** How far the rims lie off the ball. */
  readonly gap: number;
  /** The ball's own axes, and others that leave its seam and poles out of the way of the rims, the best first. */
  turns(): Iterable<Frame>;
}

/**
 * A face on a ball by its rims alone. Some files tell a seam between the holes of a ball, others only the holes, and
 * OpenCascade then guesses which side of them is the face. Null where it is the whole ball, or where rims don't close.
 */
export function faceOnBall(
  surface: Sphere,
  loops: readonly Rim[],
  edges: Edges,
): { readonly surface: Sphere; readonly loops: readonly Rim[]; readonly piece?: BallPiece } | null {
  const rims = closedRims(loops.flat(), edges);
  if (!rims || rims.length === 0) return null;
  const { frame, radius } = surface;
  if (rims.length === 1 && isPatchAlongFrame(rims[0]!, edges, frame)) {
    return { surface, loops: rims };
  }
  const gaps = pointsAlong(rims.flat(), edges).map((point) =>
    Math.abs(distance(point, frame.origin) - radius),
  );
  const paths = pathsOf(rims, edges, frame.origin);
  return {
    surface,
    loops: rims,
    piece: {
      area: leftOf(paths) * radius ** 2,
      gap: largest(gaps),
      turns: () => clearTurns(frame, paths, axesOf(rims, edges)),
    },
  };
}

/**
 * Whether a face is a small patch between exact lines in u and v, such as the rounded corner of a box. OpenCascade places
 * these on the ball by itself, and in a tenth of the time.
 */
function isPatchAlongFrame(rim: Rim, edges: Edges, { origin, x, y, z }: Frame): boolean {
  const isAlong = rim.every(({ edge }) => {
    const { curve } = edges[edge]!;
    if (curve.kind !== 'circle') return false;
    const axis = cross(curve.x, curve.y);
    const isMeridian = norm(subtract(curve.centre, origin)) < 1e-9 * curve.radius;
    return norm(cross(axis, z)) < 1e-9 || (isMeridian && Math.abs(dot(axis, z)) < 1e-9);
  });
  if (!isAlong) return false;
  const [path] = pathsOf([rim], edges, origin) as [Vector[]];
  if (leftOf([path]) > Math.PI) return false;
  const awayFromPoles = path.filter((point) => Math.abs(dot(point, z)) < 1 - 1e-9);
  const angles = awayFromPoles.map((point) => Math.atan2(dot(point, y), dot(point, x)));
  const around = angles.reduce((sum, to, at) => sum + wrapped(to - angles.at(at - 1)!), 0);
  return Math.abs(around) < Math.PI; // else a pole lies within
}

/** Round rims are exact lines in u and v of a ball that is turned like them. */
const axesOf = (rims: readonly Rim[], edges: Edges): Vector[] =>
  rims.flat().flatMap(({ edge }) => {
    const { curve } = edges[edge]!;
    return curve.kind === 'circle' ? [cross(curve.x, curve.y)] : [];
  });
