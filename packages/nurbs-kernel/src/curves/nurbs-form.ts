/*
 * Rewrites a curve of whatever kind as a B-spline over the same range, with its end knots repeated
 * degree + 1 times. Circles and ellipses share one path: a net for the unit circle, whose poles
 * are then carried onto the curve's centre and axes. A hyperbola needs a single rational piece, a
 * line two poles, and a spline is only cut to its range.
 */
import { add, combine, scaled, type Vector } from '../vectors.ts';
import type { BsplineCurve, Curve, Hyperbola } from './data.ts';
import { pointOn } from './evaluate.ts';
import { clampToRange } from './refine.ts';

/**
 * The curve's stretch as a B-spline that ends with it, exactly. Of arcs and hyperbolas the parameter is the same at the
 * knots alone.
 */
export function nurbsFormOf(curve: Curve): BsplineCurve {
  const { from, to } = curve;
  switch (curve.kind) {
    case 'line': {
      const poles = [pointOn(curve, from), pointOn(curve, to)];
      const knots = [from, from, to, to];
      return { kind: 'bspline', degree: 1, knots, poles, weights: null, periodic: false, from, to };
    }
    case 'circle':
      return formOfArc(curve.centre, curve.x, curve.radius, curve.y, curve.radius, from, to);
    case 'ellipse':
      return formOfArc(curve.centre, curve.x, curve.major, curve.y, curve.minor, from, to);
    case 'hyperbola':
      return formOfHyperbola(curve);
    case 'bspline':
      return clampToRange(curve);
  }
}

/** Equal arcs of a quarter turn at most: the unit circle's poles, weights and knots between two angles. */
export function arcNet(from: number, to: number): ArcNet {
  // The small allowance keeps rounding from adding an arc. A full turn gives 4 arcs, 9 places and
  // 12 knots. With a quarter turn at most, the middle weight stays at about 0.707 or more, well
  // away from a division by 0.
  const count = Math.max(1, Math.ceil((to - from) / (Math.PI / 2) - 1e-9));
  const step = (to - from) / count;
  const middleWeight = Math.cos(step / 2);
  const places: ArcNet['places'][number][] = [[Math.cos(from), Math.sin(from)]];
  const weights = [1];
  const knots = [from, from, from];
  for (let i = 1; i <= count; i += 1) {
    const middle = from + (i - 0.5) * step;
    // The last arc ends at `to` itself, not at a rounded sum, so the last knots are all equal.
    const end = i === count ? to : from + i * step;
    // The middle pole lies where the tangents at both ends of the arc meet: for the quarter from 0
    // that is (1, 1).
    places.push([Math.cos(middle) / middleWeight, Math.sin(middle) / middleWeight]);
    places.push([Math.cos(end), Math.sin(end)]);
    weights.push(middleWeight, 1);
    knots.push(end, end);
  }
  return { places, weights, knots: [...knots, to] };
}

/**
 * Places are plain, not multiplied by their weights. For n arcs there are 2n + 1 places and
 * weights, and 2n + 4 knots.
 */
export interface ArcNet {
  readonly places: readonly (readonly [x: number, y: number])[];
  readonly weights: readonly number[];
  /** The knots of a spline of degree 2. */
  readonly knots: readonly number[];
}

function formOfArc(
  centre: Vector,
  x: Vector,
  alongX: number,
  y: Vector,
  alongY: number,
  from: number,
  to: number,
): BsplineCurve {
  const { places, weights, knots } = arcNet(from, to);
  // Stretching and moving the poles does the same to the curve, so the circle's weights hold for
  // an ellipse too.
  const poles = places.map(([cos, sin]) => combine(centre, alongX * cos, x, alongY * sin, y));
  // A closed curve ends exactly where it begins.
  if (to - from >= 2 * Math.PI) poles[poles.length - 1] = poles[0]!;
  return { kind: 'bspline', degree: 2, knots, poles, weights, periodic: false, from, to };
}

function formOfHyperbola(curve: Hyperbola): BsplineCurve {
  const { from, to, centre, major, minor, x, y } = curve;
  // One piece is enough for any stretch, as this weight is never below 1. From -1 to 1 it is about
  // 1.543, and the middle pole lies at major / 1.543 along `x`, where the end tangents meet.
  const weight = Math.cosh((to - from) / 2);
  const middle = (from + to) / 2;
  const tip = add(
    scaled(x, (major * Math.cosh(middle)) / weight),
    scaled(y, (minor * Math.sinh(middle)) / weight),
  );
  return {
    kind: 'bspline',
    degree: 2,
    knots: [from, from, from, to, to, to],
    poles: [pointOn(curve, from), add(centre, tip), pointOn(curve, to)],
    weights: [1, weight, 1],
    periodic: false,
    from,
    to,
  };
}
