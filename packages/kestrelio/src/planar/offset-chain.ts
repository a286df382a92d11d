import { type Complex, J, minBy } from './complex.ts';
import { _lineLine, carrierIntersections } from './crossings.ts';
import { GeometryError } from './geometry-error.ts';
import type { CornerStyle } from './pieces.ts';
import { Arc2, Line2, type Seg, turn } from './segments.ts';
import { weldTolerance, welded } from './weld.ts';

/** An offset that needs more than moving each side and closing or cutting the corners. */
export class NeedBooleans extends Error {
  override name = 'NeedBooleans';
  /** A key of `_OFFSET_REASONS`, or the reason's own words. */
  declare readonly message: string;
}

export const _OFFSET_REASONS: Readonly<Record<string, string>> = {
  vanishes: 'a side of it shrinks to nothing',
  apart: 'two of its sides do not meet any more',
};

const TURN = 2 * Math.PI;

/** A chain of lines and arcs moved by `e` to its left, side by side. */
export function offsetChain(
  segs: readonly Seg[],
  e: number,
  corners: CornerStyle,
  closed: boolean,
  tol: number,
): Seg[] {
  const moved = segs.map((s) => {
    const parallel = s.offset(e);
    if (parallel) return parallel;
    throw new GeometryError(`the side ${String(s)} shrinks to nothing`);
  });
  const near = weldTolerance(moved);
  const from = moved.map(() => 0);
  const to = moved.map(({ length }) => length);
  const joints: Seg[][] = moved.map(() => []);
  for (const [i, s] of segs.entries()) {
    const next = (i + 1) % segs.length;
    if (segs.length < 2 || (next === 0 && !closed)) continue;
    const [a, b] = [moved[i]!, moved[next]!];
    if (cornerSide(s, segs[next]!, e) !== 'closes') {
      joints[i] = jointAt(s, segs[next]!, e, corners);
      continue;
    }
    // Sides that all but go on have moved past each other by less than can be told.
    if (a.end.sub(b.start).abs() <= near) continue;
    const isOn = (side: Seg, p: Complex) => {
      const place = side.position(p);
      return place >= -tol && place <= side.length + tol;
    };
    const meetings = carrierIntersections(a, b).filter((p) => isOn(a, p) && isOn(b, p));
    if (meetings.length === 0) throw new NeedBooleans('apart');
    const corner = minBy(meetings, (p) => p.sub(s.end).abs());
    to[i] = a.position(corner);
    from[next] = b.position(corner);
  }
  const chain = moved.flatMap((s, i) => {
    if (!(to[i]! - from[i]! > tol)) throw new NeedBooleans('vanishes');
    const isWhole = from[i] === 0 && to[i] === s.length;
    return [isWhole ? s : s.piece(from[i]!, to[i]!), ...joints[i]!];
  });
  return welded(chain, closed, near);
}

/** What an offset by `e` to the left does to a corner. */
export function cornerSide(s1: Seg, s2: Seg, e: number): 'smooth' | 'opens' | 'closes' {
  const [sn, cs] = turn(s1, s2);
  if (Math.abs(sn) < 1e-9) return cs > 0 ? 'smooth' : 'opens';
  return sn * e > 0 ? 'closes' : 'opens';
}

/** What joins the two sides of a corner that the offset pulls apart. */
export function jointAt(s1: Seg, s2: Seg, e: number, corners: CornerStyle): Seg[] {
  if (cornerSide(s1, s2, e) !== 'opens') return [];
  const v = s1.end;
  const [p, q] = [s1.t1, s2.t0].map((tangent) => v.add(J.mul(tangent).scale(e))) as [
    Complex,
    Complex,
  ];
  const [sn] = turn(s1, s2);
  const isReversal = Math.abs(sn) < 1e-9;
  if (corners === 'chamfer' && !isReversal) return [new Line2(p, q)];
  const [tip] = corners === 'sharp' && !isReversal ? _lineLine(p, s1.t1, q, s2.t0) : [];
  if (tip) return [new Line2(p, tip), new Line2(tip, q)];
  const away = p.sub(v);
  const side = e > 0 ? -1 : 1; // around the corner, which lies on the other side
  const phase = isReversal ? side * Math.PI : q.sub(v).div(away).phase();
  const sweep = phase * side < 0 ? phase + side * TURN : phase;
  return [new Arc2(v, Math.abs(e), away.phase(), sweep)];
}
