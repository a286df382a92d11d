import type { BsplineCurve, Circle, Curve, Ellipse } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { interpolateRound } from '../curves/interpolate-round.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import { clampToRange, fromWeighted, polesOver, type Weighted } from '../curves/refine.ts';
import { add, combine, dot, scaled, subtract, type Vector } from '../vectors.ts';

/** A whole unit circle in one piece, by Chou (1995). */
const ROUND = {
  places: [
    [1, 0],
    [1, 4],
    [-3, 2],
    [-3, -2],
    [1, -4],
    [1, 0],
  ],
  weights: [1, 0.2, 0.2, 0.2, 0.2, 1],
} as const;

/**
 * The curve as a spline without the double knots that arcs usually have: OpenCascade takes surfaces with those for bent,
 * and doesn't move them sideways.
 */
export function smoothFormOf(curve: Curve): BsplineCurve {
  if (curve.kind !== 'circle' && curve.kind !== 'ellipse') return nurbsFormOf(curve);
  const { from, to } = curve;
  if (to - from <= Math.PI / 2 + 1e-9) return nurbsFormOf(curve); // one piece
  const [alongX, alongY] = radiiOf(curve);
  const [x, y] = [from, from + Math.PI / 2].map((angle) =>
    combine([0, 0, 0], alongX * Math.cos(angle), curve.x, alongY * Math.sin(angle), curve.y),
  ) as [Vector, Vector];
  const whole = wholeForm(curve.centre, x, y);
  return isWholeRound(curve)
    ? whole
    : clampToRange({ ...whole, to: parameterAt(whole, curve, to, 0.5) });
}

const wholeForm = (centre: Vector, x: Vector, y: Vector): BsplineCurve => ({
  kind: 'bspline',
  degree: 5,
  knots: [0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1],
  poles: ROUND.places.map(([cos, sin]) => combine(centre, cos, x, sin, y)),
  weights: ROUND.weights,
  periodic: false,
  from: 0,
  to: 1,
});

/** The oval through four places of a closed curve, as the spline that a whole ellipse has. */
export function ovalFormOf(curve: Curve): BsplineCurve {
  const [right, top, left, bottom] = [0, 0.25, 0.5, 0.75].map((share) =>
    pointOn(curve, curve.from + share * (curve.to - curve.from)),
  ) as [Vector, Vector, Vector, Vector];
  const centre = scaled(add(add(right, left), add(top, bottom)), 0.25);
  return wholeForm(centre, scaled(subtract(right, left), 0.5), scaled(subtract(top, bottom), 0.5));
}

const EVEN_ARCS = 48;
const EVEN_ERROR = 3.1e-10; // a share of the radius by which quintics on as many arcs miss it
const FIT = 5e-8; // half of what edges may lie off their faces

/** Twice as many arcs lie 64 times nearer to the curve. */
const evenArcsFor = (radius: number): number =>
  EVEN_ARCS * 2 ** Math.max(0, Math.ceil(Math.log2((radius * EVEN_ERROR) / FIT) / 6));

/**
 * A whole circle or ellipse as a spline without weights, whose parameter rises evenly with the angle. Between sections
 * with other weights a skin would swell or shrink, and have a crease where they begin.
 */
export function evenFormOf(curve: Circle | Ellipse): BsplineCurve {
  const degree = 5;
  const arcs = evenArcsFor(Math.max(...radiiOf(curve)));
  const places = Array.from({ length: arcs + 1 }, (_, i) => i / arcs);
  const angles = places.map((place) => curve.from + 2 * Math.PI * place);
  const points = angles.slice(0, -1).map((angle) => [...pointOn(curve, angle), 1]);
  const round = interpolateRound(degree, places, points);
  const knots = [...Array(degree).fill(0), ...places, ...Array(degree).fill(1)] as number[];
  const { poles } = fromWeighted(
    polesOver(degree, round.knots, round.poles as unknown as Weighted[], knots),
  );
  const closed = [...poles.slice(0, -1), poles[0]!];
  return {
    kind: 'bspline',
    degree,
    knots,
    poles: closed,
    weights: null,
    periodic: false,
    from: 0,
    to: 1,
  };
}

export const isWholeRound = (curve: Curve): curve is Circle | Ellipse =>
  (curve.kind === 'circle' || curve.kind === 'ellipse') &&
  curve.to - curve.from >= 2 * Math.PI - 1e-9;

const radiiOf = (curve: Circle | Ellipse): readonly [number, number] =>
  curve.kind === 'circle' ? [curve.radius, curve.radius] : [curve.major, curve.minor];

/** Where a spline of the same arc has an angle of it, searched from a place near by. */
export function parameterAt(
  form: BsplineCurve,
  arc: Circle | Ellipse,
  angle: number,
  guess: number,
): number {
  const [alongX, alongY] = radiiOf(arc);
  let t = guess;
  for (let round = 0; round < 50; round += 1) {
    const [point, speed] = derivativesOn(form, t, 1) as [Vector, Vector];
    const away = subtract(point, arc.centre);
    const [cos, sin] = [dot(away, arc.x) / alongX, dot(away, arc.y) / alongY];
    const [byCos, bySin] = [dot(speed, arc.x) / alongX, dot(speed, arc.y) / alongY];
    const missing = angle - Math.atan2(sin, cos);
    const turn = missing - 2 * Math.PI * Math.round(missing / (2 * Math.PI));
    const step = turn / (cos * bySin - sin * byCos);
    t = Math.min(form.to, Math.max(form.from, t + step));
    if (Math.abs(step) < 1e-15) break;
  }
  return t;
}
