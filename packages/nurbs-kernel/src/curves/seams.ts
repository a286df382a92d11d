import type { BsplineCurve } from './data.ts';
import { type Weighted, fromWeighted, toWeighted } from './refine.ts';

type Knots = Pick<BsplineCurve, 'degree' | 'knots'>;

/**
 * By how much the slope at the end of a closed spline differs from that at its start. Weights turn the slope with the
 * place itself: `byWeight` tells how much.
 */
export function jumpAtSeam(
  { degree, knots }: Knots,
  poles: readonly Weighted[],
  byWeight: number,
): number[] {
  const [first, last] = pacesOf({ degree, knots });
  return poles[0]!.map((place, axis) => {
    const leaving = first * (poles[1]![axis]! - place);
    const arriving = last * (poles.at(-1)![axis]! - poles.at(-2)![axis]!);
    return arriving - leaving - byWeight * place;
  });
}

/** The poles of a closed spline that passes its seam without that jump: the second and the last but one give way. */
export function withoutJump(
  knots: Knots,
  poles: readonly Weighted[],
  byWeight: number,
): readonly Weighted[] {
  const jump = jumpAtSeam(knots, poles, byWeight);
  const [first, last] = pacesOf(knots);
  const moved = (pole: Weighted, pace: number) =>
    pole.map(
      (value, axis) => value + (pace * jump[axis]!) / (first * first + last * last),
    ) as unknown as Weighted;
  return poles.map((pole, i) => {
    if (i === 1) return moved(pole, first);
    return i === poles.length - 2 ? moved(pole, last) : pole;
  });
}

/** How the weights of a closed spline turn its slope at the seam. */
export function turnByWeight(knots: Knots, poles: readonly Weighted[]): number {
  return jumpAtSeam(knots, poles, 0)[3]! / poles[0]![3];
}

/** The same closed curve without a bend at its seam that is no more than a rounding error, as a share of its speed. */
export function closedSmoothly(curve: BsplineCurve, error: number): BsplineCurve {
  const poles = toWeighted(curve.poles, curve.weights);
  const byWeight = turnByWeight(curve, poles);
  const [pace] = pacesOf(curve);
  const speed = pace * Math.hypot(...[0, 1, 2].map((axis) => poles[1]![axis]! - poles[0]![axis]!));
  const jump = Math.hypot(...jumpAtSeam(curve, poles, byWeight));
  if (jump === 0 || jump > error * speed) return curve;
  return { ...curve, ...fromWeighted(withoutJump(curve, poles, byWeight)) };
}

/** What a step from one pole to the next adds to the speed, at the start and at the end. */
function pacesOf({ degree, knots }: Knots): readonly [first: number, last: number] {
  const [from, to] = [knots[0]!, knots.at(-1)!];
  return [degree / (knots[degree + 1]! - from), degree / (to - knots.at(-degree - 2)!)];
}
