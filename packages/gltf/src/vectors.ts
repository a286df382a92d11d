import { cross, normalize, type Vector } from '@zorlen/kinematics/vectors';

export { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';

/** The vector at this place of a flat list; what the list lacks isn't a number. */
export function vectorAt(values: ArrayLike<number>, index: number): Vector {
  return [values[index * 3]!, values[index * 3 + 1]!, values[index * 3 + 2]!];
}

export function add(a: Vector, b: Vector): Vector {
  return [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
}

export function subtract(a: Vector, b: Vector): Vector {
  return [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
}

/** The outward unit normal of a triangle that is wound counter-clockwise seen from outside, else zeros. */
export function computeNormal(a: Vector, b: Vector, c: Vector): Vector {
  return normalize(cross(subtract(c, b), subtract(a, b)));
}
