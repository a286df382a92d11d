import { invalidInput } from '../runtime/failures.ts';
import { scaled } from '../vectors.ts';
import type { Curve } from './data.ts';

const FULL_TURN = 2 * Math.PI;

/** The stretch between two parameters, which keeps the curve's kind. */
export function trimmed(curve: Curve, from: number, to: number): Curve {
  const margin = 1e-9 * Math.max(1, curve.to - curve.from);
  const goesRound = curve.kind === 'circle' || curve.kind === 'ellipse';
  const fits = goesRound
    ? to - from <= FULL_TURN + margin
    : from >= curve.from - margin && to <= curve.to + margin;
  if (!(from < to && fits)) {
    throw invalidInput(
      `a stretch from ${from} to ${to} isn't on the curve, which runs from ${curve.from} to ${curve.to}`,
    );
  }
  if (goesRound) return { ...curve, from, to };
  return { ...curve, from: Math.max(from, curve.from), to: Math.min(to, curve.to) };
}

/** The same points in the opposite order. */
export function reversed(curve: Curve): Curve {
  const { from, to } = curve;
  switch (curve.kind) {
    case 'line':
      return { ...curve, direction: scaled(curve.direction, -1), from: -to, to: -from };
    case 'circle':
    case 'ellipse': {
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
