import type { Vector } from './vector.ts';

/** Points that lie closer, in millimetres, count as one, unless an operation is told otherwise. */
export const TOLERANCE = 1e-6;

/** How exact areas, volumes and moments are, relative to their size. */
export const ACCURACY = 1e-7;

/** A NURBS curve. */
export class Nurbs {
  readonly degree: number;
  /** Each knot as often as its multiplicity. */
  readonly knots: readonly number[];
  readonly points: readonly Vector[];
  /** One weight for each point, or null where all are 1. */
  readonly weights: readonly number[] | null;

  constructor(
    degree: number,
    knots: readonly number[],
    points: readonly Vector[],
    weights: readonly number[] | null = null,
  ) {
    this.degree = degree;
    this.knots = knots;
    this.points = points;
    this.weights = weights;
  }
}

/** A NURBS surface. Each pair is for u, then for v. */
export class NurbsSurface {
  readonly degrees: readonly [u: number, v: number];
  readonly knots: readonly [u: readonly number[], v: readonly number[]];
  /** `points[i][j]` is the control point i along u and j along v. */
  readonly points: readonly (readonly Vector[])[];
  readonly weights: readonly (readonly number[])[] | null;

  constructor(
    degrees: readonly [number, number],
    knots: readonly [readonly number[], readonly number[]],
    points: readonly (readonly Vector[])[],
    weights: readonly (readonly number[])[] | null = null,
  ) {
    this.degrees = degrees;
    this.knots = knots;
    this.points = points;
    this.weights = weights;
  }
}

/** How a face bends at a point, in 1/mm. */
export class Curvature {
  /** The larger curvature: positive where the face curves away from its normal, as on the outside of a ball. */
  readonly k1: number;
  readonly k2: number;
  /** The unit tangents along which it bends so, at right angles to each other. */
  readonly dir1: Vector;
  readonly dir2: Vector;
  readonly normal: Vector;
  readonly point: Vector;

  constructor(k1: number, k2: number, dir1: Vector, dir2: Vector, normal: Vector, point: Vector) {
    this.k1 = k1;
    this.k2 = k2;
    this.dir1 = dir1;
    this.dir2 = dir2;
    this.normal = normal;
    this.point = point;
  }
}

/** How smoothly two faces or two edges meet. */
export class Continuity {
  /** Equal curvature, equal tangents, an angle, or null where they don't meet. */
  readonly level: 'G2' | 'G1' | 'G0' | null;
  readonly gap: number;
  /** In degrees. */
  readonly angle: number;
  /** In 1/mm; not a number where it can't be measured. */
  readonly curvatureJump: number;
  /** Where the difference that decided the level is the largest. */
  readonly point: Vector;

  constructor(
    level: 'G2' | 'G1' | 'G0' | null,
    gap: number,
    angle: number,
    curvatureJump: number,
    point: Vector,
  ) {
    this.level = level;
    this.gap = gap;
    this.angle = angle;
    this.curvatureJump = curvatureJump;
    this.point = point;
  }
}
