/*
 * Checks and measures boxes given by their lowest and highest corner. The measuring functions take
 * the box as it is, so validateBounds has to run before them where the order of the corners isn't
 * certain.
 */
import { dot, type Vector } from '@zorlen/kinematics/vectors';
import { assertVector } from './checks.ts';

/** The box around all that is shown. */
export interface SceneBounds {
  readonly min: Vector;
  readonly max: Vector;
}

export function validateBounds({ min, max }: SceneBounds): void {
  assertVector(min, 'bounds.min');
  assertVector(max, 'bounds.max');
  // Equal values pass, so a flat box or a single point is valid.
  if (min.some((low, axis) => low > max[axis]!)) {
    throw new RangeError('bounds.min must not exceed bounds.max.');
  }
}

export function boundsCorners({ min, max }: SceneBounds): Vector[] {
  // The x changes fastest and z slowest, so the list starts with min and ends with max.
  return [min[2], max[2]].flatMap((z) =>
    [min[1], max[1]].flatMap((y) => [min[0], max[0]].map((x): Vector => [x, y, z])),
  );
}

export function boundsDiagonal({ min, max }: SceneBounds): number {
  return Math.hypot(max[0] - min[0], max[1] - min[1], max[2] - min[2]);
}

export function boundsCentre({ min, max }: SceneBounds): Vector {
  return [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, (min[2] + max[2]) / 2];
}

/** How far each corner lies from the target along the direction. */
export function cornerExtents(bounds: SceneBounds, target: Vector, direction: Vector): number[] {
  // Extents are relative to the target, and a corner on the far side of it from the direction gets
  // a negative one.
  const origin = dot(target, direction);
  return boundsCorners(bounds).map((corner) => dot(corner, direction) - origin);
}
