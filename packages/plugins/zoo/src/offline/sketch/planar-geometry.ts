import { distanceBetween, type PlanarVector } from '../frames.ts';

// Geometry in the x and y of a sketch. Angles are radians and count from x towards y.

export function plus(a: PlanarVector, b: PlanarVector): PlanarVector {
  return { x: a.x + b.x, y: a.y + b.y };
}

export function minus(a: PlanarVector, b: PlanarVector): PlanarVector {
  return { x: a.x - b.x, y: a.y - b.y };
}

export function scale({ x, y }: PlanarVector, factor: number): PlanarVector {
  return { x: x * factor, y: y * factor };
}

export function rotate({ x, y }: PlanarVector, angle: number): PlanarVector {
  const [sine, cosine] = [Math.sin(angle), Math.cos(angle)];
  return { x: x * cosine - y * sine, y: x * sine + y * cosine };
}

export function dotProduct(a: PlanarVector, b: PlanarVector): number {
  return a.x * b.x + a.y * b.y;
}

/** Positive where b lies counter-clockwise of a. */
export function crossProduct(a: PlanarVector, b: PlanarVector): number {
  return a.x * b.y - a.y * b.x;
}

export function angleOf({ x, y }: PlanarVector): number {
  return Math.atan2(y, x);
}

/** The angle as one from 0 to a whole turn. */
export function withinTurn(angle: number): number {
  const turn = 2 * Math.PI;
  return ((angle % turn) + turn) % turn;
}

export interface Circle {
  readonly center: PlanarVector;
  readonly radius: number;
}

/** The circle through three points, unless they lie on a line. */
export function circleThrough(
  a: PlanarVector,
  b: PlanarVector,
  c: PlanarVector,
): Circle | undefined {
  const [toB, toC] = [minus(b, a), minus(c, a)];
  const area = 2 * crossProduct(toB, toC);
  const [squareB, squareC] = [toB.x ** 2 + toB.y ** 2, toC.x ** 2 + toC.y ** 2];
  if (Math.abs(area) <= 1e-12 * Math.max(squareB, squareC)) return undefined;
  const center = plus(a, {
    x: (toC.y * squareB - toB.y * squareC) / area,
    y: (toB.x * squareC - toC.x * squareB) / area,
  });
  return { center, radius: distanceBetween(center, a) };
}
