import { type PointLike, Vector, _direction, _vec } from './vector.ts';

/** A line through space with a direction. */
export class Axis {
  readonly origin: Vector;
  /** A unit vector. */
  readonly direction: Vector;

  constructor(origin: PointLike, direction: PointLike) {
    this.origin = _vec(origin);
    this.direction = _direction(direction, 'Axis');
  }

  /** How far the point lies off the line. */
  distanceTo(point: PointLike): number {
    return _vec(point).sub(this.origin).cross(this.direction).length;
  }

  /** How far along the direction the point lies, from the origin. */
  positionAlong(point: PointLike): number {
    return _vec(point).sub(this.origin).dot(this.direction);
  }

  /** Whether both start at the same point and run the same way. */
  equals(other: Axis): boolean {
    return this.origin.isClose(other.origin, 0) && this.direction.isClose(other.direction, 0);
  }
}

/** Refuses what is no axis. `what` names the operation in messages. */
export function _asAxis(axis: unknown, what: string): Axis {
  if (axis instanceof Axis) return axis;
  throw new TypeError(`${what}: axis must be an Axis`);
}

export const X = new Axis(new Vector(), [1, 0, 0]);
export const Y = new Axis(new Vector(), [0, 1, 0]);
export const Z = new Axis(new Vector(), [0, 0, 1]);
