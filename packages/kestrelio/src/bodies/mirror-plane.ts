/*
 * Turns what a sketch is to be mirrored about into a plane. An axis must lie in the sketch plane,
 * first by its direction and then by its origin; anything else goes straight to `_asPlane`.
 */
import type { BoundBox } from '../values/box.ts';
import { _asPlane } from '../topology/as-plane.ts';
import { Axis } from '../values/axis.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';

interface FlatShape {
  readonly plane: Plane;
  _looseBox(): BoundBox;
}

/** The plane to mirror a sketch in: through an axis of its own plane, it stands upright on that. */
export function _mirrorPlane(sketch: FlatShape, about: unknown): Plane {
  if (!(about instanceof Axis)) return _asPlane(about);
  const { origin, direction } = about;
  const { plane } = sketch;
  if (!direction.isPerpendicular(plane.zDir, 1e-6)) {
    throw new RangeError(
      'mirror: the axis must lie in the sketch plane (its direction is not parallel to the plane); pass a Plane to mirror in 3D',
    );
  }
  const height = plane.distanceTo(origin);
  // The tolerance grows with the sketch: a diagonal of 500 allows 5e-4, while one below 1 still
  // allows 1e-6.
  if (Math.abs(height) > 1e-6 * Math.max(1, sketch._looseBox().diagonal)) {
    throw new RangeError(
      `mirror: the axis does not lie in the sketch plane (its origin is ${_formatG(height)} away from it)`,
    );
  }
  // The cross product lies in the sketch plane, square to the axis, so the mirror plane holds the
  // axis and the sketch's normal.
  return new Plane(origin, direction, direction.cross(plane.zDir));
}
