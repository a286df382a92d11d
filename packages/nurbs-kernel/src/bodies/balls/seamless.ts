import {
  add,
  cross,
  distance,
  dot,
  perpendicular,
  scaled,
  unit,
  type Vector,
} from '../../vectors.ts';
import type { BodyData } from '../data.ts';
import { closedRims, pathsOf } from './rims.ts';
import { clearSeam } from './turns.ts';

/** A face on a ball as the rims of its holes alone, and a turn of the ball that suits them. */
export interface SeamlessBall {
  /** The edges of each rim in order, the face on their left as seen against the surface's own normal. */
  readonly rims: readonly (readonly (readonly [edge: number, forward: boolean])[])[];
  readonly axis: Vector;
  readonly x: Vector;
  /** Whether the face is well below half a ball, so that both poles lie outside of it. */
  readonly isCap: boolean;
}

const CAP_REACH = 1.6; // of a hole, in radii: the face then ends 16 degrees before half the ball

/**
 * The face for files. Other programs look for the seam by themselves, and may take the wrong side of the rims for the face
 * unless a pole lies in the middle of a hole. Null for faces without a seam and for whole balls.
 */
export function seamlessBall({ faces, edges }: BodyData, face: number): SeamlessBall | null {
  const { surface, loops } = faces[face]!;
  if (surface.kind !== 'sphere') return null;
  const uses = loops.flat().filter(({ edge }) => edges[edge]!.curve);
  const rims = closedRims(uses, edges);
  if (!rims || rims.length === 0 || rims.flat().length === uses.length) return null;
  const { origin, x, y, z } = surface.frame;
  const isOutward = dot(cross(x, y), z) > 0; // mirroring turns the normal
  const paths = pathsOf(rims, edges, origin);
  const holes = paths.map((path) => {
    const around = path.map((to, at) => cross(path.at(at - 1)!, to)).reduce(add);
    const middle = scaled(unit(around), isOutward ? -1 : 1);
    return { middle, reach: Math.min(...path.map((point) => distance(point, middle))) };
  });
  const { middle, reach } = holes.reduce((a, b) => (b.reach > a.reach ? b : a));
  // Around less than half a ball the hole has both poles, else the one would lie in the middle of the face.
  const axis = reach > Math.SQRT2 ? perpendicular(middle) : middle;
  const across = perpendicular(axis);
  const frame = { origin, x: across, y: cross(axis, across), z: axis };
  return {
    rims: rims.map((rim) => rim.map(({ edge, forward }) => [edge, forward])),
    axis,
    x: clearSeam(frame, paths).frame.x,
    isCap: reach > CAP_REACH,
  };
}
