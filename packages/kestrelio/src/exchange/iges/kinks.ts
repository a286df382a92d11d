/*
 * Cuts a B-spline piece at the knots where its direction breaks, and gives stretches of degree 1
 * between two poles as plain lines. Candidates are inner knots repeated at least as often as the
 * degree, where the curve passes through a pole; isKink then compares the legs of the control
 * polygon there. Other kinds of curve come back as they are.
 */
import { _vec } from '../../values/vector.ts';
import { type Piece, line } from './curves.ts';

/** Radians. Rounded poles of one smooth curve turn by less. */
const KINK = 1e-3;

/**
 * A piece as its smooth stretches. Files often tell the border of a face as one curve with corners, while its neighbours
 * end there.
 */
export function _smoothPieces(piece: Piece): Piece[] {
  const { curve, p0, p1, t0, t1 } = piece;
  if (curve.kind !== 'bspline') return [piece];
  const { degree, knots, poles, weights } = curve;
  const [low, high] = [t0 ?? knots[degree]!, t1 ?? knots[poles.length]!];
  const corners = [...new Set(knots)].flatMap((knot) => {
    const last = knots.lastIndexOf(knot);
    const isJoint = knot > low && knot < high && last - knots.indexOf(knot) + 1 >= degree;
    // With degree 2 and the knots 0, 0, 0, 1, 1, 2, 2, 2, the knot 1 is last at index 4, so the
    // curve touches pole 2 there.
    const pole = last - degree;
    return isJoint && isKink(poles, pole) ? [{ knot, pole }] : [];
  });
  if (corners.length === 0) return degree === 1 && poles.length === 2 ? [line(p0, p1)] : [piece];
  const ends = [
    { knot: knots[0]!, pole: 0 },
    ...corners,
    { knot: knots.at(-1)!, pole: poles.length - 1 },
  ];
  return ends.slice(1).map((end, at) => {
    const start = ends[at]!;
    const [from, to] = [
      at === 0 ? p0 : poles[start.pole]!,
      end.knot >= high ? p1 : poles[end.pole]!,
    ];
    if (end.pole - start.pole === 1 && degree === 1) return line(from, to);
    // A stretch must start and end on its outer poles, which takes degree + 1 equal knots at each
    // end.
    const fully = (knot: number) => Array.from({ length: degree + 1 }, () => knot);
    return {
      curve: {
        kind: 'bspline',
        degree,
        poles: poles.slice(start.pole, end.pole + 1),
        knots: [
          ...fully(start.knot),
          ...knots.filter((knot) => knot > start.knot && knot < end.knot),
          ...fully(end.knot),
        ],
        weights: weights?.slice(start.pole, end.pole + 1) ?? null,
      },
      p0: from,
      p1: to,
      t0: Math.max(start.knot, low),
      t1: Math.min(end.knot, high),
    };
  });
}

function isKink(poles: readonly Piece['p0'][], at: number): boolean {
  const [before, place, after] = [poles[at - 1], poles[at], poles[at + 1]];
  if (!before || !place || !after) return false;
  const [into, out] = [_vec(place).sub(before), _vec(after).sub(place)];
  const size = into.length * out.length;
  // The cross product vanishes for a full reversal, so the dot product catches that. Poles that
  // coincide have no direction and count as smooth.
  return size > 0 && (into.dot(out) < 0 || into.cross(out).length > KINK * size);
}
