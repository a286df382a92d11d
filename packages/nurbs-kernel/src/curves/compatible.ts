import type { BsplineCurve, Curve } from './data.ts';
import { elevate } from './join.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { fromWeighted, polesOver, toWeighted } from './refine.ts';

/** A share of the range: knots that lie nearer together are taken for one. */
const SAME_KNOT = 1e-9;

/** The same curves as splines of one degree over one row of knots, which runs from 0 to 1. */
export function makeCompatible(curves: readonly Curve[]): BsplineCurve[] {
  const forms = curves.map(nurbsFormOf);
  const degree = Math.max(...forms.map((form) => form.degree));
  const pieces = forms.map((form) => overUnitRange(elevate(form, degree)));
  const shared: number[] = [];
  for (const knot of pieces.flatMap(({ knots }) => knots).toSorted((a, b) => a - b)) {
    if (shared.length === 0 || knot - shared.at(-1)! > SAME_KNOT) shared.push(knot);
  }
  shared[shared.length - 1] = 1;
  const snapped = pieces.map((piece) => ({ ...piece, knots: snap(piece.knots, shared) }));
  const knots = shared.flatMap((knot) => {
    const times = snapped.map((piece) => piece.knots.filter((other) => other === knot).length);
    return Array.from({ length: Math.max(...times) }, () => knot);
  });
  return snapped.map((piece) => {
    const weighted = toWeighted(piece.poles, piece.weights);
    return { ...piece, knots, ...fromWeighted(polesOver(degree, piece.knots, weighted, knots)) };
  });
}

function overUnitRange(curve: BsplineCurve): BsplineCurve {
  const { from, to } = curve;
  const knots = curve.knots.map((knot) => (knot - from) / (to - from));
  return { ...curve, knots, from: 0, to: 1 };
}

/** Each knot moved to the shared one that stands for it. Both rows rise. */
function snap(knots: readonly number[], shared: readonly number[]): number[] {
  let at = 0;
  return knots.map((knot) => {
    while (at + 1 < shared.length && shared[at + 1]! <= knot + 1e-15) at += 1;
    return shared[at]!;
  });
}
