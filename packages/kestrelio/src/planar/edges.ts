import type { CurveId } from '@zorlen/nurbs-kernel';
import { _arcCurve } from '../curves/arcs.ts';
import { k } from '../kernel/module.ts';
import { Edge } from '../topology/edge.ts';
import { _degrees } from '../values/angles.ts';
import { type Complex, cross, cx, unit } from './complex.ts';
import type { Frame } from './frame.ts';
import { Arc2, Curve2, Line2, type Seg } from './segments.ts';

const TURN = 2 * Math.PI;

/** The centre of the circle through three points, or null where they lie on a line. */
export function _circumcenter(a: Complex, b: Complex, c: Complex): Complex | null {
  const [toB, toC] = [b.sub(a), c.sub(a)];
  const d = 2 * cross(toB, toC);
  if (Math.abs(d) < 1e-14 * Math.max(1, toB.abs() * toC.abs())) return null;
  const [ab, ac] = [toB.abs() ** 2, toC.abs() ** 2];
  return a.add(cx(toC.im * ab - toB.im * ac, toB.re * ac - toC.re * ab).divs(d));
}

/** An edge in the coordinates of a plane: a line or an arc wherever it is one. */
export function segOfEdge(e: Edge, fr: Frame): Seg {
  const [p0, p1] = [fr.local(e.start), fr.local(e.end)];
  const kind = e.geomType;
  if (kind === 'line' || e._isStraight()) return new Line2(p0, p1);
  const leaving = () => fr.direction(e.tangentAt(0));
  if (kind === 'circle' && isLevel(e, fr)) {
    return _arcFrom(fr.local(e.arcCenter), e.radius, p0, p1, leaving(), e.isClosed);
  }
  if (kind === 'bspline') {
    const samples = samplesOf(e, fr, 8);
    const closed = p1.sub(p0).abs() <= 1e-9 * Math.max(1, p0.abs());
    const [a, b, c] = (closed ? [0, 3, 6] : [0, 4, 8]).map((at) => samples[at]!);
    const centre = _circumcenter(a!, b!, c!);
    const r = centre ? a!.sub(centre).abs() : 0;
    const isOnCircle = (p: Complex) => Math.abs(p.sub(centre!).abs() - r) <= 1e-9 * Math.max(1, r);
    if (centre && samples.every(isOnCircle)) return _arcFrom(centre, r, p0, p1, leaving(), closed);
  }
  const tangents = [0, 1].map((at) => unit(fr.direction(e.tangentAt(at)))) as [Complex, Complex];
  return new Curve2(e, [p0, p1], tangents, e.length, samplesOf(e, fr, 32));
}

/** A circle that stands upright looks like something else in the plane. */
const isLevel = (e: Edge, fr: Frame) => e.normal.isParallel(fr.plane.zDir, 1e-6);

const samplesOf = (e: Edge, fr: Frame, count: number) =>
  Array.from({ length: count + 1 }, (_, i) => fr.local(e.pointAt(i / count)));

/** The arc of a circle from p0 to p1 that leaves along `dir`. */
export function _arcFrom(
  c: Complex,
  r: number,
  p0: Complex,
  p1: Complex,
  dir: Complex,
  closed: boolean,
): Arc2 {
  const from = p0.sub(c);
  const side = cross(from, dir) >= 0 ? 1 : -1;
  if (closed) return new Arc2(c, r, from.phase(), side * TURN);
  const phase = p1.sub(c).div(from).phase();
  const sweep = phase * side < 0 ? phase + side * TURN : phase;
  return new Arc2(c, r, from.phase(), sweep);
}

/** A new kernel curve of a segment, which belongs to the caller. */
export function curveOf(s: Seg, fr: Frame): CurveId {
  if (s instanceof Curve2) return s.edge._copyCurve();
  if (s instanceof Arc2) {
    const centre = [s.c.re, s.c.im, 0];
    return _arcCurve(
      centre,
      s.r,
      _degrees(s.a0),
      s.closed ? s.sign * 360 : _degrees(s.sweep),
      fr.plane,
    );
  }
  return k.create_line_segment(fr.world(s.start).toArray(), fr.world(s.end).toArray());
}

/** One edge for each segment. */
export function edgesOf(segs: readonly Seg[], fr: Frame): Edge[] {
  return segs.map((s) => (s instanceof Curve2 ? s.edge : Edge._fromCurve(curveOf(s, fr))));
}
