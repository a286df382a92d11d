import { distance, dot, subtract, type Vector } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { Circle, Curve } from './data.ts';
import { derivativesOn, pointOn, wrapInto } from './evaluate.ts';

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
  const { places, points } = samplesOf(curve);
  const distances = points.map((sample) => distance(sample, point));
  let best: CurvePoint = { point: points[0]!, t: places[0]!, distance: Infinity };
  for (const [i, here] of distances.entries()) {
    const before = distances[i - 1] ?? Infinity;
    const after = distances[i + 1] ?? Infinity;
    if (here > before || here > after) continue;
    // What lies between two samples is at most about their distance nearer than they are.
    const reach = Math.max(
      distance(points[i]!, points[i - 1] ?? points[i]!),
      distance(points[i]!, points[i + 1] ?? points[i]!),
    );
    if (here - 1.5 * reach > best.distance) continue;
    const low = places[i - 1] ?? places[i]!;
    const high = places[i + 1] ?? places[i]!;
    const found = refineClosest(curve, point, places[i]!, low, high);
    if (found.distance < best.distance) best = found;
  }
  return best;
}

/** The least distance between two parameters, from a place near it, by Newton's steps held within what is known. */
export function refineClosest(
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
}

const MIN_SAMPLES = 64; // of 2,000 random points near a curve of degree 3, none found a wrong nearest point

const samples = new WeakMap<Curve, Samples>();

/** Points along the curve, close enough that every dent between two of them is shallow. */
export function samplesOf(curve: Curve): Samples {
  const known = samples.get(curve);
  if (known) return known;
  const breaks = breaksBetween(curve, curve.from, curve.to);
  const least = curve.kind === 'bspline' ? 2 * curve.degree : 1;
  const perSpan = Math.max(least, Math.ceil(MIN_SAMPLES / (breaks.length - 1)));
  const places = breaks.slice(1).flatMap((end, i) => {
    const start = breaks[i]!;
    return Array.from({ length: perSpan }, (_, k) => start + ((end - start) * k) / perSpan);
  });
  places.push(curve.to);
  const made = { places, points: places.map((t) => pointOn(curve, t)) };
  samples.set(curve, made);
  return made;
}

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
