/*
 * Holds the curves of a drawing as plain data and does the geometry that needs no kernel: ends,
 * points at a parameter, and mapping by a matrix. The `kind` of a record decides how its `data`
 * tuple is read, and the functions branch on it. Mapping and scaling give new records and keep the
 * layer and polyline number of the old one.
 */
import type { Point } from '@zorlen/nurbs-kernel';
import { type Matrix, mapDirection, mapPoint } from '../../values/matrices.ts';

type CurveShape =
  | { readonly kind: 'line'; readonly data: readonly [start: Point, end: Point] }
  /** The points `centre + u cos t + v sin t`, for t from `t0` to `t1`. */
  | {
      readonly kind: 'conic';
      readonly data: readonly [centre: Point, u: Point, v: Point, t0: number, t1: number];
    }
  /** A spline starts at its first control point and ends at its last. */
  | {
      readonly kind: 'spline';
      readonly data: readonly [
        degree: number,
        knots: readonly number[],
        poles: readonly Point[],
        weights: readonly number[] | null,
      ];
    };

/** A curve of a drawing. Those of one polyline have its number. */
export type _Curve = CurveShape & { readonly layer: string; readonly polyline?: number };
export type ConicData = Extract<_Curve, { kind: 'conic' }>['data'];
export type SplineData = Extract<_Curve, { kind: 'spline' }>['data'];

export function startOf(curve: _Curve): Point {
  if (curve.kind === 'conic') return pointOfConic(curve.data, curve.data[3]);
  return curve.kind === 'line' ? curve.data[0] : curve.data[2][0]!;
}

export function endOf(curve: _Curve): Point {
  if (curve.kind === 'conic') return pointOfConic(curve.data, curve.data[4]);
  return curve.kind === 'line' ? curve.data[1] : curve.data[2].at(-1)!;
}

export function pointOfConic([centre, u, v]: ConicData, t: number): Point {
  const [cos, sin] = [Math.cos(t), Math.sin(t)];
  return [
    centre[0] + u[0] * cos + v[0] * sin,
    centre[1] + u[1] * cos + v[1] * sin,
    centre[2] + u[2] * cos + v[2] * sin,
  ];
}

/** The point of a B-spline at a parameter. */
export function _deBoor([degree, knots, poles, weights]: SplineData, u: number): Point {
  // The span is clamped so that `degree + 1` poles are at hand even at or beyond the ends. With
  // knots 0 0 0 0 1 1 1 1, degree 3 and u = 1, the last knot reached is 7, but k becomes 3, the
  // last pole.
  const reached = knots.findLastIndex((knot) => knot <= u);
  const k = Math.min(Math.max(reached, degree), poles.length - 1);
  const rows = poles.slice(k - degree, k + 1).map(([x, y, z], at) => {
    // Weighted poles are blended as (xw, yw, zw, w), and the division by w comes only at the end;
    // without weights w stays 1.
    const w = weights ? weights[k - degree + at]! : 1;
    return [x * w, y * w, z * w, w];
  });
  for (let r = 1; r <= degree; r += 1) {
    // Going downwards keeps `rows[j - 1]` at the previous level until it has been used. For degree
    // 1, knots 0 0 1 1, x values 0 and 4 and u = 0.25, the share is 0.25 and x becomes 1.
    for (let j = degree; j >= r; j -= 1) {
      const from = knots[j + k - degree]!;
      const width = knots[j + 1 + k - r]! - from;
      // Repeated knots make spans without width, which would otherwise divide by zero.
      const share = width === 0 ? 0 : (u - from) / width;
      const before = rows[j - 1]!;
      rows[j] = rows[j]!.map((part, axis) => (1 - share) * before[axis]! + share * part);
    }
  }
  const [x, y, z, w] = rows[degree] as [number, number, number, number];
  return [x / w, y / w, z / w];
}

/** Whether it is a whole circle or ellipse. */
export function isWhole(curve: _Curve): boolean {
  return curve.kind === 'conic' && curve.data[4] - curve.data[3] >= 2 * Math.PI - 1e-12;
}

export function transformed(curve: _Curve, m: Matrix): _Curve {
  switch (curve.kind) {
    case 'line': {
      const [start, end] = curve.data;
      return { ...curve, data: [mapPoint(m, start), mapPoint(m, end)] };
    }
    case 'conic': {
      const [centre, u, v, t0, t1] = curve.data;
      // The two vectors are mapped as directions, so a shift moves only the centre. The parameters
      // stay valid, but a stretch can leave the vectors unequal or no longer perpendicular.
      const data = [mapPoint(m, centre), mapDirection(m, u), mapDirection(m, v), t0, t1] as const;
      return { ...curve, data };
    }
    case 'spline': {
      const [degree, knots, poles, weights] = curve.data;
      return { ...curve, data: [degree, knots, poles.map((pole) => mapPoint(m, pole)), weights] };
    }
  }
}

export function scaled(curve: _Curve, factor: number): _Curve {
  return transformed(curve, [factor, 0, 0, 0, 0, factor, 0, 0, 0, 0, factor, 0, 0, 0, 0, 1]);
}
