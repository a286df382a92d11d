import type { Vector } from '../vectors.ts';

/**
 * A curve as plain data: a shape with a parameter of its own, and the stretch of it, from `from` to
 * `to`, that the curve consists of. A trimmed arc keeps its circle, so whatever is measured or
 * found on a curve must lie within the stretch.
 *
 * Curves in the parameters of a surface have the same form: their points are (u, v, 0).
 */
export type Curve = Line | Circle | Ellipse | Hyperbola | BsplineCurve;

interface Stretch {
  readonly from: number;
  /** Above `from`; of a circle or an ellipse at most a full turn above. */
  readonly to: number;
}

/** origin + t · direction. The parameter is the length: `direction` is a unit vector. */
export interface Line extends Stretch {
  readonly kind: 'line';
  readonly origin: Vector;
  readonly direction: Vector;
}

/** centre + radius · (cos t · x + sin t · y), t in radians; `x` and `y` are perpendicular units. */
export interface Circle extends Stretch {
  readonly kind: 'circle';
  readonly centre: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly radius: number;
}

/** centre + major · cos t · x + minor · sin t · y. */
export interface Ellipse extends Stretch {
  readonly kind: 'ellipse';
  readonly centre: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly major: number;
  readonly minor: number;
}

/** centre + major · cosh t · x + minor · sinh t · y: where a plane cuts a cone lengthwise. */
export interface Hyperbola extends Stretch {
  readonly kind: 'hyperbola';
  readonly centre: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly major: number;
  readonly minor: number;
}

/** A B-spline, also in place of Bézier curves and parabolas, which it holds exactly and with the same parameter. */
export interface BsplineCurve extends Stretch {
  readonly kind: 'bspline';
  readonly degree: number;
  /** Each knot as often as its multiplicity: `poles.length + degree + 1` of them. */
  readonly knots: readonly number[];
  readonly poles: readonly Vector[];
  /** One weight for each pole, or null where all are 1. */
  readonly weights: readonly number[] | null;
  /**
   * Whether the parameter goes round: one outside the knots' range stands for the same place a
   * whole number of ranges away.
   */
  readonly periodic: boolean;
}
