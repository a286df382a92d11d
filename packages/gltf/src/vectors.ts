/** A point or a direction. */
export type Vector = readonly [x: number, y: number, z: number];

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

export function dot(a: Vector, b: Vector): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

export function cross(a: Vector, b: Vector): Vector {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
}

/** The direction with length 1; a zero vector stays as it is. */
export function normalize(vector: Vector): Vector {
  const length = Math.hypot(...vector) || 1;
  return [vector[0] / length, vector[1] / length, vector[2] / length];
}

/** The outward unit normal of a triangle that is wound counter-clockwise seen from outside, else zeros. */
export function computeNormal(a: Vector, b: Vector, c: Vector): Vector {
  return normalize(cross(subtract(c, b), subtract(a, b)));
}
