import { breaksBetween } from '../../curves/breaks.ts';
import type { Circle, Curve, Line } from '../../curves/data.ts';
import { fitCurve } from '../../curves/fit.ts';
import { combine, cross, distance, dot, norm, subtract, unit, type Vector } from '../../vectors.ts';

const SAMPLES = 12;
/**
 * A share of the curve's size, by which places may lie off it: far above what places along it are off by, and far below
 * what anybody measures.
 */
const SAME = 1e-9;

/**
 * The curve through places that a function tells: a line or a circle where they lie on one, else a spline. Each edit
 * would make the next one slower if edges stayed splines. Null where the places don't run smoothly.
 */
export function curveThrough(
  pointAt: (t: number) => Vector,
  along: Curve,
  tolerance: number,
): Curve | null {
  const { from, to } = along;
  const places = Array.from({ length: SAMPLES + 1 }, (_, at) =>
    pointAt(from + ((to - from) * at) / SAMPLES),
  );
  return (
    lineThrough(places) ??
    circleThrough(places) ??
    fitCurve(pointAt, breaksBetween(along, from, to), tolerance)
  );
}

/** The line through places in order, or null where they don't lie on one. */
export function lineThrough(places: readonly Vector[]): Line | null {
  const [start, end] = [places[0]!, places.at(-1)!];
  const length = distance(start, end);
  const direction = unit(subtract(end, start));
  const isStraight = places.every(
    (place) => norm(cross(subtract(place, start), direction)) <= SAME * Math.max(1, length),
  );
  if (!(length > 0) || !isStraight) return null;
  return { kind: 'line', origin: start, direction, from: 0, to: length };
}

/** The arc from the first place through the others in order; a whole circle where the last one is the first again. */
export function circleThrough(places: readonly Vector[]): Circle | null {
  const [start, second, third] = [0, 1 / 3, 2 / 3].map(
    (share) => places[Math.round(share * (places.length - 1))]!,
  ) as [Vector, Vector, Vector];
  const [a, b] = [subtract(second, start), subtract(third, start)];
  const normal = cross(a, b);
  const size = dot(normal, normal);
  if (!(size > 1e-18 * dot(a, a) * dot(b, b))) return null;
  const away = combine(ZERO, dot(b, b), cross(normal, a), dot(a, a), cross(b, normal));
  const centre = combine(start, 0.5 / size, away, 0, ZERO);
  const radius = distance(start, centre);
  const x = unit(subtract(start, centre));
  const axis = unit(normal);
  const y = cross(axis, x);
  const tolerance = SAME * Math.max(1, radius);
  const isRound = places.every((place) => {
    const offset = subtract(place, centre);
    return Math.abs(norm(offset) - radius) <= tolerance && Math.abs(dot(offset, axis)) <= tolerance;
  });
  if (!isRound) return null;
  const end = subtract(places.at(-1)!, centre);
  const angle = Math.atan2(dot(end, y), dot(end, x));
  const isClosed = distance(places.at(-1)!, start) <= tolerance;
  const to = isClosed ? 2 * Math.PI : angle > 0 ? angle : angle + 2 * Math.PI;
  return { kind: 'circle', centre, x, y, radius, from: 0, to };
}

const ZERO: Vector = [0, 0, 0];
