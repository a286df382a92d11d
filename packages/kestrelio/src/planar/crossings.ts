import { type Complex, J, cis, cross, dot, pymod, pysum } from './complex.ts';
import { distance } from './distance.ts';
import { GeometryError } from './geometry-error.ts';
import { Arc2, Curve2, Line2, type Seg, isExact } from './segments.ts';

const TURN = 2 * Math.PI;

/** Where the lines through p along d and through q along e meet. */
export function _lineLine(p: Complex, d: Complex, q: Complex, e: Complex): Complex[] {
  const across = cross(d, e);
  if (Math.abs(across) <= 1e-12 * d.abs() * e.abs()) return [];
  return [p.add(d.scale(cross(q.sub(p), e) / across))];
}

/** Where the line through `a` along the unit vector `d` meets a circle, in the order of `d`. */
export function _lineCircle(a: Complex, d: Complex, c: Complex, r: number): Complex[] {
  const w = a.sub(c);
  const b = dot(w, d);
  const disc = b * b - (w.abs() ** 2 - r * r);
  const margin = 1e-12 * Math.max(1, r * r);
  if (disc < -margin) return [];
  if (disc <= margin) return [a.sub(d.scale(b))];
  const root = Math.sqrt(disc);
  return [a.add(d.scale(-b - root)), a.add(d.scale(-b + root))];
}

/** Where two circles meet, the point left of the way from c1 to c2 first. Equal ones meet nowhere. */
export function _circleCircle(c1: Complex, r1: number, c2: Complex, r2: number): Complex[] {
  const between = c2.sub(c1);
  const d = between.abs();
  const margin = 1e-12 * Math.max(1, r1 + r2);
  if (d < 1e-14 || d > r1 + r2 + margin || d < Math.abs(r1 - r2) - margin) return [];
  const x = (d * d + r1 * r1 - r2 * r2) / (2 * d);
  const h2 = r1 * r1 - x * x;
  const u = between.divs(d);
  const base = c1.add(u.scale(x));
  if (h2 <= 1e-12 * Math.max(1, r1 * r1)) return [base];
  const aside = J.mul(u).scale(Math.sqrt(h2));
  return [base.add(aside), base.sub(aside)];
}

/** Where the whole lines and circles meet that two segments are pieces of. */
export function carrierIntersections(s1: Seg, s2: Seg): Complex[] {
  if (!isExact(s1) || !isExact(s2)) {
    throw new GeometryError('only lines and arcs can be intersected exactly');
  }
  if (s1 instanceof Line2) {
    return s2 instanceof Line2
      ? _lineLine(s1.a, s1.direction, s2.a, s2.direction)
      : _lineCircle(s1.a, s1.direction, s2.c, s2.r);
  }
  return s2 instanceof Line2
    ? _lineCircle(s2.a, s2.direction, s1.c, s1.r)
    : _circleCircle(s1.c, s1.r, s2.c, s2.r);
}

/** Where two segments cross or touch. Of other curves than lines and arcs, the samples are looked at. */
export function segmentIntersections(s1: Seg, s2: Seg, tol: number): Complex[] {
  if (!isExact(s1) || !isExact(s2)) return _polylineIntersections(s1.sample(64), s2.sample(64));
  const isOn = (s: Seg, p: Complex) => distance(s, p) <= tol;
  const crossings = carrierIntersections(s1, s2).filter((p) => isOn(s1, p) && isOn(s2, p));
  // Lines and arcs that touch at an end may miss each other's carriers by a rounding error.
  const touching = [
    ...[s1.start, s1.end].filter((p) => isOn(s2, p)),
    ...[s2.start, s2.end].filter((p) => isOn(s1, p)),
  ];
  return [...crossings, ...touching];
}

export function _polylineIntersections(pa: readonly Complex[], pb: readonly Complex[]): Complex[] {
  const found: Complex[] = [];
  for (let i = 1; i < pa.length; i += 1) {
    const a0 = pa[i - 1]!;
    const da = pa[i]!.sub(a0);
    for (let j = 1; j < pb.length; j += 1) {
      const b0 = pb[j - 1]!;
      const db = pb[j]!.sub(b0);
      const den = cross(da, db);
      if (Math.abs(den) < 1e-15) continue;
      const s = cross(b0.sub(a0), db) / den;
      const t = cross(b0.sub(a0), da) / den;
      const isWithin = (share: number) => share >= -1e-9 && share <= 1 + 1e-9;
      if (isWithin(s) && isWithin(t)) found.push(a0.add(da.scale(s)));
    }
  }
  return found;
}

/** The length of the stretch that two lines, or two arcs, have in common. */
export function overlap(s1: Seg, s2: Seg, tol: number): number {
  if (s1 instanceof Line2 && s2 instanceof Line2) {
    const d = s1.direction;
    if (Math.abs(cross(d, s2.direction)) > 1e-9) return 0;
    if (Math.abs(cross(d, s2.a.sub(s1.a))) > tol) return 0;
    const [qa, qb] = [s1.position(s2.a), s1.position(s2.b)];
    return Math.max(0, Math.min(Math.max(qa, qb), s1.length) - Math.max(Math.min(qa, qb), 0));
  }
  if (s1 instanceof Arc2 && s2 instanceof Arc2) {
    if (s1.c.sub(s2.c).abs() > tol || Math.abs(s1.r - s2.r) > tol) return 0;
    const [first, second] = [s1, s2].map((arc) => ({
      from: arc.sweep < 0 ? arc.a0 + arc.sweep : arc.a0,
      span: Math.min(Math.abs(arc.sweep), TURN),
    }));
    // The second arc seen from the start of the first, which it may pass again after a turn.
    const from = pymod(second!.from - first!.from, TURN);
    const to = from + second!.span;
    const shared =
      Math.max(0, Math.min(first!.span, to) - from) + Math.max(0, Math.min(first!.span, to - TURN));
    return s1.r * shared;
  }
  return 0;
}

/** How large some segments are, and how far off the origin: at least 1. For tolerances. */
export function extent(segs: readonly Seg[]): number {
  const points = segs.flatMap((s) => [s.start, s.end]);
  points.push(...segs.flatMap((s) => (s instanceof Arc2 ? [s.c] : [])));
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { re, im } of points) {
    [minX, maxX] = [Math.min(minX, re), Math.max(maxX, re)];
    [minY, maxY] = [Math.min(minY, im), Math.max(maxY, im)];
  }
  if (points.length === 0) return 1;
  return Math.max(1, maxX - minX, maxY - minY, ...[minX, minY, maxX, maxY].map(Math.abs));
}

/** The area that a loop encloses: positive where it runs counterclockwise. */
export const signedArea = (segs: readonly Seg[]): number => pysum(segs.map((s) => s.areaTerm()));

/** The one segment that `a` and then `b` make, or null. */
export function _mergeable(a: Seg, b: Seg, tol: number): Seg | null {
  if (a.end.sub(b.start).abs() > tol) return null;
  if (a instanceof Line2 && b instanceof Line2) {
    if (!(a.length > 0 && b.length > 0)) return null;
    const goesOn =
      Math.abs(cross(a.direction, b.direction)) < 1e-12 && dot(a.direction, b.direction) > 0;
    return goesOn ? new Line2(a.a, b.b) : null;
  }
  if (a instanceof Arc2 && b instanceof Arc2) {
    const sweep = a.sweep + b.sweep;
    const isOneCircle = a.c.sub(b.c).abs() <= tol && Math.abs(a.r - b.r) <= tol;
    if (!isOneCircle || a.sign !== b.sign || Math.abs(sweep) > TURN + 1e-12) return null;
    return new Arc2(a.c, a.r, a.a0, sweep);
  }
  return null;
}

/** Drops pieces of no length, and joins those that go straight on. Labels tell where each came from. */
export function simplify(
  segs: readonly Seg[],
  labels: readonly string[],
  closed: boolean,
  tol: number,
): [segs: Seg[], labels: string[]] {
  const kept: Seg[] = [];
  const names: string[] = [];
  const joined = (before: string, after: string) =>
    before.includes(after) ? before : `${before} + ${after}`;
  for (const [i, s] of segs.slice(0, labels.length).entries()) {
    if (s.length <= tol) continue;
    const last = kept.at(-1);
    const merged = last && _mergeable(last, s, tol);
    if (merged) {
      kept[kept.length - 1] = merged;
      names[names.length - 1] = joined(names.at(-1)!, labels[i]!);
    } else {
      kept.push(s);
      names.push(labels[i]!);
    }
  }
  if (closed && kept.length > 2) {
    const merged = _mergeable(kept.at(-1)!, kept[0]!, tol);
    if (merged) {
      kept[0] = merged;
      names[0] = joined(names.at(-1)!, names[0]!);
      kept.pop();
      names.pop();
    }
  }
  return [kept, names];
}

/** The first two segments of a chain that cross, touch or run over each other, and where. */
export function firstCrossing(
  segs: readonly Seg[],
  closed: boolean,
  tol: number,
): [i: number, j: number, point: Complex] | null {
  const n = segs.length;
  const near = Math.max(1e3 * tol, 1e-7 * extent(segs));
  const boxes = segs.map(boxOf);
  for (let i = 0; i < n; i += 1) {
    const first = segs[i]!;
    for (let j = i + 1; j < n; j += 1) {
      if (areApart(boxes[i]!, boxes[j]!, tol)) continue;
      const second = segs[j]!;
      if (overlap(first, second, tol) > tol) {
        return [i, j, j === i + 1 ? second.start : first.start];
      }
      const joints: Complex[] = [];
      if (j === i + 1) joints.push(first.end);
      else if (closed && n > 2 && i === 0 && j === n - 1) joints.push(first.start);
      if (n === 2) joints.push(first.start);
      const point = segmentIntersections(first, second, tol).find((p) =>
        joints.every((joint) => p.sub(joint).abs() > near),
      );
      if (point) return [i, j, point];
    }
  }
  return null;
}

export type Box2 = readonly [minX: number, minY: number, maxX: number, maxY: number];

/** The box around a segment. */
export function boxOf(s: Seg): Box2 {
  const points = s instanceof Curve2 ? s.points : [s.start, s.end];
  const reaching = s instanceof Arc2 ? [...points, ...turningPoints(s)] : points;
  const [xs, ys] = [reaching.map(({ re }) => re), reaching.map(({ im }) => im)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

/** Where an arc runs level or upright. */
function turningPoints(arc: Arc2): Complex[] {
  return [0, 1, 2, 3].flatMap((quarter) => {
    const point = arc.c.add(cis((quarter * Math.PI) / 2).scale(arc.r));
    const along = arc.position(point);
    return along >= 0 && along <= arc.length ? [point] : [];
  });
}

export const areApart = (a: Box2, b: Box2, margin: number): boolean =>
  a[2] + margin < b[0] || b[2] + margin < a[0] || a[3] + margin < b[1] || b[3] + margin < a[1];
