import { add as sum, distance, dot, scaled, subtract, type Vector } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { Circle, Curve } from './data.ts';
import { derivativesOn, pointOn, wrapInto, wrapParameter } from './evaluate.ts';

export interface CurvePoint {
  readonly point: Vector;
  readonly t: number;
  readonly distance: number;
}

/** The nearest point within the curve's range. */
export function closestOnCurve(curve: Curve, point: Vector): CurvePoint {
  if (curve.kind === 'line') {
    const t = dot(subtract(point, curve.origin), curve.direction);
    return measured(curve, Math.min(Math.max(t, curve.from), curve.to), point);
  }
  if (curve.kind === 'circle') return closestOnArc(curve, point);
  const { places, points, corners } = samplesOf(curve);
  const distances = points.map((sample) => distance(sample, point));
  let best: CurvePoint = { point: points[0]!, t: places[0]!, distance: Infinity };
  const search = (start: number, from: number, to: number): void => {
    const found = refineClosest(curve, point, start, from, to);
    if (found.distance < best.distance) best = found;
  };
  for (const [i, here] of distances.entries()) {
    const [at, low, high] = [places[i]!, places[i - 1] ?? places[i]!, places[i + 1] ?? places[i]!];
    const fallsBefore = distances[i - 1]! < here;
    const fallsAfter = distances[i + 1]! < here;
    if (corners.has(i)) {
      // The curve has two directions here, and may come near again on either side.
      if (!fallsBefore) search((low + at) / 2, low, at);
      if (!fallsAfter) search((at + high) / 2, at, high);
    } else if (!fallsBefore && !fallsAfter) {
      // What lies between two samples is at most about their distance nearer than they are.
      const reach = Math.max(
        distance(points[i]!, points[i - 1] ?? points[i]!),
        distance(points[i]!, points[i + 1] ?? points[i]!),
      );
      if (here - 1.5 * reach <= best.distance) search(at, low, high);
    }
  }
  return best;
}

/** The least distance between two parameters, from a place near it, by Newton's steps held within what is known. */
function refineClosest(
  curve: Curve,
  point: Vector,
  start: number,
  from: number,
  to: number,
): CurvePoint {
  let low = from;
  let high = to;
  let t = start;
  for (let round = 0; round < 80; round += 1) {
    const [here, first, second] = derivativesOn(curve, t, 2) as [Vector, Vector, Vector];
    const away = subtract(here, point);
    const slope = dot(away, first);
    if (slope > 0) high = t;
    else low = t;
    const growth = dot(first, first) + dot(away, second);
    let next = growth > 0 ? t - slope / growth : NaN;
    if (!(next >= low && next <= high)) next = (low + high) / 2;
    if (Math.abs(next - t) <= 4e-16 * Math.max(1, Math.abs(t))) break;
    t = next;
  }
  const found = measured(curve, t, point);
  const first = measured(curve, start, point);
  return found.distance <= first.distance ? found : first;
}

interface Samples {
  readonly places: readonly number[];
  readonly points: readonly Vector[];
  /** Numbers of the points where the curve may change its direction at once. */
  readonly corners: ReadonlySet<number>;
}

const MIN_SAMPLES = 64; // of 2,000 random points near a curve of degree 3, none found a wrong nearest point

const samples = new WeakMap<Curve, Samples>();

/** Points along the curve, close enough that it runs nearly straight between two of them. */
export function samplesOf(curve: Curve): Samples {
  return samples.getOrInsertComputed(curve, () => {
    const breaks = breaksBetween(curve, curve.from, curve.to);
    const perSpan = Math.ceil(MIN_SAMPLES / (breaks.length - 1));
    const corners = new Set<number>();
    const places = [curve.from];
    const points = [pointOn(curve, curve.from)];
    const add = (t: number, point: Vector, halvings: number): void => {
      const [from, start] = [places.at(-1)!, points.at(-1)!];
      const middle = (from + t) / 2;
      const between = pointOn(curve, middle);
      const bulge = distance(between, scaled(sum(start, point), 0.5));
      if (halvings > 0 && bulge > MAX_BULGE * distance(start, point)) {
        add(middle, between, halvings - 1);
        add(t, point, halvings - 1);
      } else {
        places.push(t);
        points.push(point);
      }
    };
    for (const [i, end] of breaks.slice(1).entries()) {
      for (let k = 1; k <= perSpan; k += 1) {
        const t = k === perSpan ? end : breaks[i]! + ((end - breaks[i]!) * k) / perSpan;
        add(t, pointOn(curve, t), 6);
      }
      if (end < curve.to && isCorner(curve, end)) corners.add(places.length - 1);
    }
    return { places, points, corners };
  });
}

function isCorner(curve: Curve, t: number): boolean {
  if (curve.kind !== 'bspline') return false;
  const at = wrapParameter(curve, t);
  return curve.knots.filter((knot) => Math.abs(knot - at) <= 1e-12).length >= curve.degree;
}

const MAX_BULGE = 0.1; // of the way between two points

function closestOnArc(arc: Circle, point: Vector): CurvePoint {
  const away = subtract(point, arc.centre);
  const turn = 2 * Math.PI;
  const angle = Math.atan2(dot(away, arc.y), dot(away, arc.x));
  const t = wrapInto(angle, arc.from, arc.from + turn);
  if (t <= arc.to) return measured(arc, t, point);
  const start = measured(arc, arc.from, point);
  const end = measured(arc, arc.to, point);
  return end.distance < start.distance ? end : start;
}

function measured(curve: Curve, t: number, point: Vector): CurvePoint {
  const found = pointOn(curve, t);
  return { point: found, t, distance: distance(found, point) };
}
