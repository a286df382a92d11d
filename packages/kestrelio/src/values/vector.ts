import type { Axis } from './axis.ts';
import { _fmtPoint, _typeName } from './text.ts';
import { _rotAxis } from './turns.ts';

/** A point or direction: a `Vector`, or a list of 2 or 3 numbers. */
export type PointLike = Vector | readonly number[];

const DEFAULT_TOLERANCE = 1e-6;

/** A point or a direction. Vectors never change: each operation returns a new one. */
export class Vector {
  readonly x: number;
  readonly y: number;
  readonly z: number;

  constructor(point?: PointLike);
  constructor(x: number, y: number, z: number);
  constructor(first?: PointLike | number, y = 0, z = 0) {
    [this.x, this.y, this.z] =
      first === undefined
        ? [0, 0, 0]
        : typeof first === 'number'
          ? [first, y, z]
          : numbersOf(first);
  }

  *[Symbol.iterator](): Generator<number, void> {
    yield this.x;
    yield this.y;
    yield this.z;
  }

  toArray(): [x: number, y: number, z: number] {
    return [this.x, this.y, this.z];
  }

  add(other: PointLike): Vector {
    const { x, y, z } = _vec(other);
    return new Vector(this.x + x, this.y + y, this.z + z);
  }

  sub(other: PointLike): Vector {
    const { x, y, z } = _vec(other);
    return new Vector(this.x - x, this.y - y, this.z - z);
  }

  mul(factor: number): Vector {
    return new Vector(this.x * factor, this.y * factor, this.z * factor);
  }

  div(divisor: number): Vector {
    return new Vector(this.x / divisor, this.y / divisor, this.z / divisor);
  }

  neg(): Vector {
    return new Vector(0 - this.x, 0 - this.y, 0 - this.z); // zeros stay positive, and read well
  }

  dot(other: PointLike): number {
    const { x, y, z } = _vec(other);
    return this.x * x + this.y * y + this.z * z;
  }

  cross(other: PointLike): Vector {
    const { x, y, z } = _vec(other);
    return new Vector(this.y * z - this.z * y, this.z * x - this.x * z, this.x * y - this.y * x);
  }

  get length(): number {
    return Math.sqrt(this.dot(this)); // ten times as fast as Math.hypot
  }

  /** The unit vector of the same direction. */
  normalized(): Vector {
    const { length } = this;
    if (!(length > 0)) throw new RangeError('a vector of no length has no direction');
    return this.div(length);
  }

  distanceTo(point: PointLike): number {
    return this.sub(point).length;
  }

  /** The angle between the two directions in degrees, from 0 to 180. */
  angleTo(direction: PointLike): number {
    // The arc cosine alone would lose half of the digits of small angles.
    const radians = Math.atan2(this.cross(direction).length, this.dot(direction));
    return (radians * 180) / Math.PI;
  }

  isClose(point: PointLike, tolerance = DEFAULT_TOLERANCE): boolean {
    return this.distanceTo(point) <= tolerance;
  }

  /** Whether both run the same way, or opposite ways. `tolerance` is the sine of the angle between the two. */
  isParallel(direction: PointLike, tolerance = DEFAULT_TOLERANCE): boolean {
    const other = _vec(direction);
    return this.cross(other).length <= tolerance * this.length * other.length;
  }

  isPerpendicular(direction: PointLike, tolerance = DEFAULT_TOLERANCE): boolean {
    const other = _vec(direction);
    return Math.abs(this.dot(other)) <= tolerance * this.length * other.length;
  }

  /** Turns it about a direction through the origin, counterclockwise seen from the direction's tip. */
  rotate(direction: PointLike | Axis, degrees: number): Vector {
    const turn = _rotAxis({ direction: _direction(direction, 'rotate') }, degrees);
    const [x, y, z] = [0, 3, 6].map((row) => this.dot(turn.slice(row, row + 3)));
    return new Vector(x!, y!, z!);
  }

  toString(): string {
    return `Vector${_fmtPoint(this)}`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

/** Reads a point or direction. */
export function _vec(value: PointLike): Vector {
  return value instanceof Vector ? value : new Vector(...numbersOf(value));
}

function numbersOf(value: PointLike): [number, number, number] {
  if (value instanceof Vector) return value.toArray();
  if (!Array.isArray(value) && !ArrayBuffer.isView(value)) {
    throw new TypeError(
      `a point is a Vector or a list of 2 or 3 numbers, not a ${_typeName(value)}`,
    );
  }
  const [x, y, z = 0] = value as readonly number[];
  const hasNumbers = [x, y, z].every((one) => typeof one === 'number' && !Number.isNaN(one));
  if (!hasNumbers || value.length > 3) {
    throw new TypeError(`a point has 2 or 3 numbers, got [${[...value].map(String).join(', ')}]`);
  }
  return [x!, y!, z];
}

/** Reads a direction, that of an axis included, as a unit vector. `what` names the operation. */
export function _direction(value: PointLike | Axis, what: string): Vector {
  const isAxis = typeof value === 'object' && value !== null && 'direction' in value;
  const direction = _vec(isAxis ? value.direction : value);
  if (!(direction.length > 0)) throw new RangeError(`${what}: a direction needs a length`);
  return direction.normalized();
}
