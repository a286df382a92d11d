import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';

// Each check names the field that it refuses.

export function assertPositive(value: number, field: string): void {
  if (!(value > 0 && value < Infinity)) {
    throw new RangeError(`${field} must be a positive finite number.`);
  }
}

export function assertVector(vector: Vector, field: string): void {
  if (vector.length !== 3 || !vector.every(Number.isFinite)) {
    throw new RangeError(`${field} must be three finite numbers.`);
  }
}

export function unitVector(vector: Vector, field: string): Vector {
  assertVector(vector, field);
  const longest = Math.max(...vector.map(Math.abs));
  if (longest === 0) throw new RangeError(`${field} must not be zero.`);
  return normalize(vector.map((value) => value / longest) as unknown as Vector); // none too short to measure
}

/** The eye's axes. */
export interface CameraBasis {
  readonly right: Vector;
  readonly up: Vector;
  /** Points from the target towards the eye. */
  readonly direction: Vector;
}

/** Takes unit vectors. */
export function cameraBasis(direction: Vector, up: Vector): CameraBasis {
  const right = cross(up, direction);
  const parallelism = 1e-6; // the sine of the angle below which nobody can tell which way is up
  if (Math.sqrt(dot(right, right)) < parallelism) {
    throw new RangeError('direction and up must not be parallel.');
  }
  const unitRight = normalize(right);
  return { right: unitRight, up: cross(direction, unitRight), direction };
}

const MAX_FIELD_OF_VIEW = 179;

/** 0 stands for an orthographic projection. */
export function assertFieldOfView(degrees: number, field: string): void {
  if (!(degrees >= 0 && degrees <= MAX_FIELD_OF_VIEW)) {
    throw new RangeError(`${field} must be from 0 to ${MAX_FIELD_OF_VIEW} degrees.`);
  }
}
