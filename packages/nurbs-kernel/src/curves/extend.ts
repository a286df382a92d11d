import { invalidInput, noResult } from '../runtime/failures.ts';
import { add, combine, norm, scaled, unit, type Vector } from '../vectors.ts';
import { curvatureAt } from './bends.ts';
import type { BsplineCurve, Curve } from './data.ts';
import { reversed } from './ends.ts';
import { derivativesOn, pointOn } from './evaluate.ts';
import { joinCurves } from './join.ts';
import { parameterAtLength } from './length.ts';
import { lineBetween } from './make.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { clampToRange, fromWeighted, polesOver, toWeighted } from './refine.ts';

/** How a curve goes on: like its own polynomial, straight ahead, or in the circle that it ends in. */
export type Extension = 'natural' | 'straight' | 'bent';

/** The curve made longer by `distance` at its end, or at its start. */
export function extended(
  curve: Curve,
  distance: number,
  atStart: boolean,
  how: Extension,
): BsplineCurve {
  if (!(distance > 0 && distance < Infinity)) throw invalidInput('an extension has a length');
  if (atStart) return reversed(extended(reversed(curve), distance, false, how)) as BsplineCurve;
  if (how === 'natural') return continued(nurbsFormOf(curve), distance);
  const end = pointOn(curve, curve.to);
  const along = unit(derivativesOn(curve, curve.to, 1)[1]!);
  if (norm(along) === 0) throw noResult('the curve has no direction at its end');
  const inward = how === 'bent' ? curvatureAt(curve, curve.to) : STRAIGHT;
  const bend = norm(inward);
  if (bend * distance <= 1e-9) {
    return joinCurves([curve, lineBetween(end, add(end, scaled(along, distance)))]);
  }
  if (bend * distance >= 2 * Math.PI) throw noResult('it would go round its whole circle');
  const side = scaled(inward, 1 / bend);
  const centre = combine(end, 1 / bend, side, 0, side);
  const arc: Curve = {
    kind: 'circle',
    centre,
    x: scaled(side, -1),
    y: along,
    radius: 1 / bend,
    from: 0,
    to: bend * distance,
  };
  return joinCurves([curve, arc]);
}

const STRAIGHT: Vector = [0, 0, 0];

/** The last piece of a spline goes on beyond its end. */
function continued(curve: BsplineCurve, distance: number): BsplineCurve {
  const { degree, knots, to } = curve;
  const speed = norm(derivativesOn(curve, to, 1)[1]!);
  const weighted = toWeighted(curve.poles, curve.weights);
  // It may slow down on the way, so try farther ends until the added piece is long enough.
  for (let reach = (1.5 * distance) / speed, tries = 0; tries < 40; reach *= 1.5, tries += 1) {
    const end = to + reach;
    const newKnots = knots.map((knot) => (knot === to ? end : knot));
    const poles = polesOver(degree, knots, weighted, newKnots);
    if (!poles.every(([x, y, z, w]) => w > 0 && Number.isFinite(x + y + z))) break;
    const longer = { ...curve, knots: newKnots, ...fromWeighted(poles), to: end };
    const stop = parameterAtLength(longer, to, distance);
    if (stop < end) return clampToRange({ ...longer, to: stop });
  }
  throw noResult('the curve does not go on that far');
}
