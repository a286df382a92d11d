import { type Complex, fmt, fmtPt, minBy } from './complex.ts';
import { carrierIntersections } from './crossings.ts';
import { GeometryError } from './geometry-error.ts';
import { Arc2, Line2, type Seg, describe, foot, isExact, turn } from './segments.ts';

/** A corner to be rounded, or cut off at a length along both sides. */
export interface Corner {
  readonly kind: 'fillet' | 'chamfer';
  readonly size: number;
  /** How the person asked for it. */
  readonly label: string;
}

/** What takes a corner's place: how much of the end of one side and of the start of the other it uses up. */
type Replacement = readonly [back: number, ahead: number, piece: Seg];

const SMOOTH = 1e-9;

// The sine of 0.1°. Smooth joints turn by as much where a drawing's coordinates are rounded.
const ALL_BUT_SMOOTH = 0.00175;

/** What a person means by all corners of a loop: the numbers of the segments that end in one. */
export function allCorners(loop: readonly Seg[]): number[] {
  return [...loop.keys()].filter((i) => {
    const [sine, cosine] = turn(loop[i]!, loop[(i + 1) % loop.length]!);
    return loop.length > 1 && !(Math.abs(sine) < ALL_BUT_SMOOTH && cosine > 0);
  });
}

export function filletCorner(s1: Seg, s2: Seg, r: number): Replacement {
  const [first, second, sn] = requireCorner(s1, s2);
  const side = sn > 0 ? 1 : -1;
  const parallelTo = (s: Line2 | Arc2) => {
    const moved = s.offset(side * r);
    if (moved) return moved;
    const { r: own } = s as Arc2;
    throw new GeometryError(
      `the radius ${fmt(r)} is larger than the radius ${fmt(own)} of ${describe(s)}`,
    );
  };
  const centres = carrierIntersections(parallelTo(first), parallelTo(second));
  if (centres.length === 0) {
    throw new GeometryError(`no arc of radius ${fmt(r)} touches both segments`);
  }
  const c = minBy(centres, (centre) => centre.sub(s1.end).abs());
  const [f1, f2] = [foot(first, c), foot(second, c)];
  const w = f1.sub(c);
  const phase = f2.sub(c).div(w).phase();
  const sweep = phase * side < 0 ? phase + side * 2 * Math.PI : phase;
  const arc = new Arc2(c, r, w.phase(), sweep);
  return [first.length - first.position(f1), second.position(f2), arc];
}

export function chamferCorner(s1: Seg, s2: Seg, length: number): Replacement {
  const [first, second] = requireCorner(s1, s2);
  const cut = new Line2(first.at(first.length - length), second.at(length));
  return [length, length, cut];
}

function requireCorner(s1: Seg, s2: Seg): [Line2 | Arc2, Line2 | Arc2, sine: number] {
  if (!isExact(s1) || !isExact(s2)) {
    throw new GeometryError('it joins a curve that is not a line or an arc');
  }
  const [sn, cs] = turn(s1, s2);
  if (Math.abs(sn) < SMOOTH) {
    throw new GeometryError(
      cs > 0
        ? 'the segments meet tangentially there, so there is no corner'
        : 'the outline turns back on itself there',
    );
  }
  return [s1, s2, sn];
}

/**
 * A loop or chain with corners replaced. Each request stands under the number of the segment that ends
 * in its corner; `name` describes a segment in messages.
 */
export function assemble(
  segs: readonly Seg[],
  labels: readonly string[],
  corners: ReadonlyMap<number, Corner>,
  closed: boolean,
  tol: number,
  name: (i: number) => string,
): [segs: Seg[], labels: string[]] {
  const n = segs.length;
  const cutAtStart = Array.from({ length: n }, () => 0);
  const cutAtEnd = Array.from({ length: n }, () => 0);
  const replacements = new Map<number, Seg>();
  for (const [i, corner] of corners) {
    const next = (i + 1) % n;
    if (n < 2 || (!closed && i === n - 1)) continue; // an end is no corner
    const replace = corner.kind === 'fillet' ? filletCorner : chamferCorner;
    try {
      const [back, ahead, piece] = replace(segs[i]!, segs[next]!, corner.size);
      cutAtEnd[i] = back;
      cutAtStart[next] = ahead;
      replacements.set(i, piece);
    } catch (error) {
      if (!(error instanceof GeometryError)) throw error;
      throw new GeometryError(`${corner.label} ${atCorner(segs[i]!.end)}: ${error.message}`);
    }
  }
  const result: Seg[] = [];
  const names: string[] = [];
  for (const [i, s] of segs.entries()) {
    const [from, to] = [cutAtStart[i]!, s.length - cutAtEnd[i]!];
    if (to - from < -tol || from < -tol || to > s.length + tol) {
      const asked = corners.get(i) ?? corners.get((i - 1 + n) % n)!;
      throw new GeometryError(
        `${asked.label} does not fit: it takes ${fmt(from + s.length - to)} of ${name(i)}, which is ${fmt(s.length)} long`,
      );
    }
    if (to - from > tol) {
      result.push(from === 0 && to === s.length ? s : s.piece(from, to));
      names.push(labels[i] ?? '');
    }
    const piece = replacements.get(i);
    if (piece) {
      result.push(piece);
      names.push(corners.get(i)!.label);
    }
  }
  return [result, names];
}

const atCorner = (point: Complex) => `at the corner ${fmtPt(point)}`;
