import { cross, dot, scaled, type Vector } from '@zorlen/kinematics/vectors';

export { cross, dot, scaled, type Vector } from '@zorlen/kinematics/vectors';

export const add = (a: Vector, b: Vector): Vector => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const subtract = (a: Vector, b: Vector): Vector => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
// Math.hypot is ten times as slow, and guards against sizes that no model has.
export const norm = (a: Vector): number => Math.sqrt(dot(a, a));
export const distance = (a: Vector, b: Vector): number => norm(subtract(a, b));

/** `origin` + `x` · `a` + `y` · `b`. */
export const combine = (origin: Vector, x: number, a: Vector, y: number, b: Vector): Vector => [
  origin[0] + x * a[0] + y * b[0],
  origin[1] + x * a[1] + y * b[1],
  origin[2] + x * a[2] + y * b[2],
];

/** The vector at length 1; one without a direction stays zero. */
export function unit(a: Vector): Vector {
  const length = norm(a);
  return length > 0 ? scaled(a, 1 / length) : [0, 0, 0];
}

/** A unit vector at a right angle to `a`. */
export function perpendicular(a: Vector): Vector {
  const [x, y, z] = a.map(Math.abs) as [number, number, number];
  const away: Vector = x <= y && x <= z ? [1, 0, 0] : y <= z ? [0, 1, 0] : [0, 0, 1];
  return unit(cross(a, away));
}
