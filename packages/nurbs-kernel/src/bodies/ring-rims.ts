import type { Torus } from '../surfaces/data.ts';
import { dot, subtract } from '../vectors.ts';
import { closedRims, pointsAlong, type RimEdges } from './balls/rims.ts';
import { wrapped } from './balls/turns.ts';
import type { Rim } from './rims.ts';

/**
 * The rims of a face on a ring without its seams, where none of them leads around the ring. Files tell the seams between
 * the holes in any order, and OpenCascade then takes what was cut out for the face. Null for any other face.
 */
export function holesInRing(
  { frame, major }: Torus,
  loops: readonly Rim[],
  edges: RimEdges,
): Rim[] | null {
  const rims = closedRims(loops.flat(), edges);
  if (!rims || rims.length === 0) return null;
  const staysAtSide = (rim: Rim) => {
    const places = pointsAlong(rim, edges).map((point) => {
      const away = subtract(point, frame.origin);
      const [x, y, z] = [dot(away, frame.x), dot(away, frame.y), dot(away, frame.z)];
      return [Math.atan2(y, x), Math.atan2(z, Math.hypot(x, y) - major)] as const;
    });
    return ([0, 1] as const).every((axis) => {
      const way = places.reduce(
        (sum, to, at) => sum + wrapped(to[axis] - places.at(at - 1)![axis]),
        0,
      );
      return Math.abs(way) < Math.PI;
    });
  };
  return rims.every(staysAtSide) ? rims : null;
}
