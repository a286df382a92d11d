/*
 * Cuts a spline at its knots and turning-back places, then joins neighbouring pieces again where
 * they run on in one direction and are both straight or both not. What remains are stretches
 * without corners, in the curve's order.
 */
import { cross, dot, norm, subtract } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { BsplineCurve } from './data.ts';
import { clampToRange } from './refine.ts';
import { directionAt, turningBacks } from './standstill.ts';

/** The curve cut at its corners, and where straight pieces begin and end. */
export function smoothStretches(curve: BsplineCurve): BsplineCurve[] {
  const knots = breaksBetween(curve, curve.from, curve.to);
  const least = 1e-8 * (curve.to - curve.from);
  const isKnot = (t: number) => knots.some((knot) => Math.abs(knot - t) <= least);
  // A turning back beside a knot is that knot's corner; cutting twice would leave a sliver.
  const between = turningBacks(curve).filter((t) => !isKnot(t));
  const breaks = [...knots, ...between].toSorted((a, b) => a - b);
  const pieces = breaks.slice(1).map((to, at) => clampToRange({ ...curve, from: breaks[at]!, to }));
  const stretches: BsplineCurve[] = [];
  let first = 0;
  for (const [at, piece] of pieces.entries()) {
    const next = pieces[at + 1];
    // The bound allows a turn of about 1.4e-6 radians. The last piece has no next, which closes
    // the last stretch.
    const goesOn =
      next &&
      dot(directionAt(piece, piece.to), directionAt(next, next.from)) > 1 - 1e-12 &&
      isStraight(piece) === isStraight(next);
    if (goesOn) continue;
    stretches.push(clampToRange({ ...curve, from: breaks[first]!, to: breaks[at + 1]! }));
    first = at + 1;
  }
  return stretches;
}

/**
 * The cross product is a pole's distance from the chord times its length, so a chord of 10 allows
 * 1e-8. A piece that ends where it begins isn't straight.
 */
export function isStraight({ poles }: BsplineCurve): boolean {
  const chord = subtract(poles.at(-1)!, poles[0]!);
  const length = norm(chord);
  return (
    length > 0 &&
    poles.every((pole) => norm(cross(subtract(pole, poles[0]!), chord)) <= 1e-9 * length ** 2)
  );
}
