/*
 * Cuts a curve to a stretch or turns its direction round without changing its kind: only the
 * range, an axis or the order of knots and poles differs. To tell whether two curves run the same
 * way, points at equal shares of both ranges are compared, and the second is reversed if that
 * brings it nearer.
 */
import { invalidInput } from '../runtime/failures.ts';
import { distance, scaled } from '../vectors.ts';
import type { Curve } from './data.ts';
import { pointOn } from './evaluate.ts';

const FULL_TURN = 2 * Math.PI;

/** The stretch between two parameters, which keeps the curve's kind. */
export function trimmed(curve: Curve, from: number, to: number): Curve {
  const margin = 1e-9 * Math.max(1, curve.to - curve.from);
  const goesRound = curve.kind === 'circle' || curve.kind === 'ellipse';
  // A circle or an ellipse may be cut anywhere, even outside its present range, as long as the
  // stretch is at most one turn. Other kinds must stay within their range.
  const fits = goesRound
    ? to - from <= FULL_TURN + margin
    : from >= curve.from - margin && to <= curve.to + margin;
  // Negated as a whole, so that NaN, which fails both comparisons, is refused too.
  if (!(from < to && fits)) {
    throw invalidInput(
      `a stretch from ${from} to ${to} isn't on the curve, which runs from ${curve.from} to ${curve.to}`,
    );
  }
  if (goesRound) return { ...curve, from, to };
  return { ...curve, from: Math.max(from, curve.from), to: Math.min(to, curve.to) };
}

/** The other curve, turned round where it runs against the first one. */
export function runningAlong(one: Curve, other: Curve): Curve {
  const placesOn = (curve: Curve, shares: readonly number[]) =>
    shares.map((share) => pointOn(curve, curve.from + share * (curve.to - curve.from)));
  const places = placesOn(one, [0, 0.25, 0.75, 1]); // the ends of a closed curve tell nothing
  const apart = (shares: readonly number[]) =>
    placesOn(other, shares).reduce((sum, place, at) => sum + distance(place, places[at]!), 0);
  return apart([0, 0.25, 0.75, 1]) > apart([1, 0.75, 0.25, 0]) + 1e-9 ? reversed(other) : other;
}

/** The same points in the opposite order. */
export function reversed(curve: Curve): Curve {
  const { from, to } = curve;
  switch (curve.kind) {
    case 'line':
      return { ...curve, direction: scaled(curve.direction, -1), from: -to, to: -from };
    case 'circle':
    case 'ellipse': {
      // Whole turns keep the new range from starting below 0: an arc from 1 to 2 becomes one from
      // about 4.28 to 5.28, and with y negated it covers the same points.
      const turns = Math.ceil(to / FULL_TURN) * FULL_TURN;
      return { ...curve, y: scaled(curve.y, -1), from: turns - to, to: turns - from };
    }
    case 'hyperbola':
      return { ...curve, y: scaled(curve.y, -1), from: -to, to: -from };
    case 'bspline':
      return {
        ...curve,
        knots: curve.knots.map((knot) => from + to - knot).toReversed(),
        poles: curve.poles.toReversed(),
        weights: curve.weights && curve.weights.toReversed(),
      };
  }
}
