/*
 * Turns curve entities of a STEP file into edges and wires in two stages. `wireCurve` first
 * resolves the references into plain data, calling itself for the segments of composites, and
 * `_curveShape` then builds the geometry from that data. Trimmed curves take a path of their own
 * by the kind of their basis: lines from two points, conics by angles, splines by cutting a kernel
 * curve. Null stands for a curve that can't be drawn and passes upwards, so one such segment drops
 * its whole composite.
 */
import type { BSplineCurveData, CurveData, CurveId, Point } from '@zorlen/nurbs-kernel';
import { CenterArc, EllipticalArc } from '../../curves/arcs.ts';
import { Line } from '../../curves/lines.ts';
import { kernelCall } from '../../kernel/calls.ts';
import { ext, k } from '../../kernel/module.ts';
import { _canonicalCurve } from '../../topology/curves.ts';
import { Edge } from '../../topology/edge.ts';
import { Wire } from '../../topology/wire.ts';
import { _degrees } from '../../values/angles.ts';
import { Plane } from '../../values/plane.ts';
import { _vec } from '../../values/vector.ts';
import { type _Interp, _isTrue } from './interpreter.ts';
import {
  Enum,
  Ref,
  Typed,
  type Value,
  itemAt,
  itemsOf,
  realOf,
} from '@zorlen/opencascade/step-text';

/** One end of a trimmed curve: a parameter of its basis, in radians for conics, or a point on it. */
export type Trim = { readonly param: number } | { readonly point: Point };

/**
 * In a composite, the boolean beside each segment tells whether the segment is run forwards.
 * Segments may be composites themselves.
 */
export type WireCurve =
  | CurveData
  | {
      readonly kind: 'trimmed';
      readonly basis: CurveData;
      readonly trims: readonly [Trim, Trim];
      /** Whether it runs along its basis. */
      readonly sense: boolean;
    }
  | { readonly kind: 'composite'; readonly segments: readonly (readonly [WireCurve, boolean])[] };

/** A curve that stands by itself, or null where it can't be drawn. */
export function wireCurve(interp: _Interp, ref: Value): WireCurve | null {
  const [type, values] = interp.file.get(ref);
  if (type === 'LINE') return null; // it never ends
  if (type === 'COMPOSITE_CURVE') {
    // The second and third values of a segment are its sense and its curve; the first is skipped.
    const segments = itemsOf(itemAt(values, 1)).map((segment) => {
      const [, [, sense, curve]] = interp.file.get(segment);
      return [wireCurve(interp, curve!), _isTrue(sense)] as const;
    });
    if (segments.some(([curve]) => curve === null)) return null;
    return { kind: 'composite', segments: segments as [WireCurve, boolean][] };
  }
  if (type !== 'TRIMMED_CURVE') return interp.curve(ref);
  const basis = interp.curve(itemAt(values, 1));
  // Without an enumeration here the preference counts as unspecified, and `readTrim` then takes a
  // parameter before a point.
  const master = values[5] instanceof Enum ? values[5].name : 'UNSPECIFIED';
  const trims = [2, 3].map((at) => readTrim(interp, itemsOf(itemAt(values, at)), basis, master));
  if (trims.includes(null)) return null;
  return { kind: 'trimmed', basis, trims: trims as [Trim, Trim], sense: _isTrue(values[4]) };
}

/**
 * Picks one form of a trim that may be given as a parameter, a point or both. The parameter wins,
 * unless a point is there too and the master is CARTESIAN. With neither the result is null, and
 * `wireCurve` gives up the curve.
 */
function readTrim(
  interp: _Interp,
  trim: readonly Value[],
  basis: CurveData,
  master: string,
): Trim | null {
  const typed = trim.find((one) => one instanceof Typed && one.keyword === 'PARAMETER_VALUE');
  const point = trim.find((one) => one instanceof Ref);
  if (typed instanceof Typed && (!point || master !== 'CARTESIAN')) {
    const isConic = basis.kind === 'circle' || basis.kind === 'ellipse';
    // Parameters of conics are angles in the unit of the file, so they are scaled to radians.
    // Those of lines and splines are no angles and stay as they are.
    return { param: realOf(itemAt(typed.values, 0)) * (isConic ? interp.angleScale : 1) };
  }
  return point ? { point: interp.point(point) } : null;
}

/** The edge or the wire of a curve, or null where it has no ends. */
export function _curveShape(item: WireCurve): Edge | Wire | null {
  switch (item.kind) {
    case 'composite': {
      const edges = item.segments.map(([segment, isForward]) => {
        const shape = _curveShape(segment);
        const parts = shape && [...shape.edges()];
        // Running a segment backwards takes both steps: the order of its edges is turned round,
        // and each edge is reversed. One without the other would leave the ends unconnected.
        return isForward ? parts : (parts?.toReversed().map((edge) => edge.reversed()) ?? null);
      });
      // One null among the segments is enough to refuse the composite, since the wire would have a
      // gap.
      if (edges.length === 0 || edges.includes(null)) return null;
      const all = edges.flat() as Edge[];
      return all.length === 1 ? all[0]! : Wire._raw(all);
    }
    case 'trimmed':
      return _trimmedEdge(item.basis, item.trims, item.sense);
    case 'bspline':
      return Edge._fromCurve(splineOf(item));
    case 'circle':
    case 'ellipse':
      return _conicEdge(item, 0, TURN);
    default:
      return null;
  }
}

type Conic = Extract<CurveData, { readonly kind: 'circle' | 'ellipse' }>;

const TURN = 2 * Math.PI;
/**
 * The remainder in JavaScript keeps the sign of the value, so a turn is added before the second
 * one: -π/2 becomes 3π/2. The result is at least 0 and below a full turn.
 */
const modulo = (value: number): number => ((value % TURN) + TURN) % TURN;

/** The edge from one parameter towards the other. A turn of nothing is a whole one. */
export function _conicEdge(conic: Conic, t0: number, t1: number): Edge {
  const plane = new Plane(conic.origin, conic.x, conic.z);
  const start = _degrees(t0);
  const turn = _degrees(t1 - t0);
  // Angles are in degrees here. Rounding can leave a full turn slightly short of 360, and equal
  // parameters give 0; both count as whole, and the sign of the turn still picks the direction.
  const isWhole = Math.abs(turn) < 1e-12 || Math.abs(turn) >= 359.999999999;
  const span = isWhole ? (turn < 0 ? -360 : 360) : turn;
  if (conic.kind === 'circle') {
    return plane.location.mul(CenterArc([0, 0], conic.radius, start, span));
  }
  // The ellipse is built from its lower to its higher angle, which loses the direction, so a
  // negative span is restored by reversing the arc at the end. For a whole ellipse both angles are
  // the same.
  const low = Math.min(start, start + span);
  const high = isWhole ? low : Math.max(start, start + span);
  const arc = plane.location.mul(EllipticalArc([0, 0], conic.r1, conic.r2, low, high));
  return span < 0 ? arc.reversed() : arc;
}

export function _trimmedEdge(
  basis: CurveData,
  trims: readonly [Trim, Trim],
  sense: boolean,
): Edge | Wire | null {
  if (basis.kind === 'line') {
    const direction = _vec(basis.direction);
    const [start, end] = trims.map((trim) => {
      if ('point' in trim) return _vec(trim.point);
      // The direction is not normalised: with a direction of length 2, parameter 3 lies 6 from the
      // origin.
      return _vec(basis.origin).add(direction.mul(trim.param));
    });
    return Line(start!, end!);
  }
  if (basis.kind === 'circle' || basis.kind === 'ellipse') {
    // For an ellipse the parameter is not the polar angle, so each offset is divided by its radius
    // first. With radii 2 and 1, the point (1.414, 0.707) has parameter 45°, not 26.6°. For a
    // circle a common factor doesn't change `atan2`, so 1 does.
    const [r1, r2] = basis.kind === 'circle' ? [1, 1] : [basis.r1, basis.r2];
    const y = _vec(basis.z).cross(basis.x);
    const [t0, t1] = trims.map((trim) => {
      if ('param' in trim) return trim.param;
      const offset = _vec(trim.point).sub(basis.origin);
      return Math.atan2(offset.dot(y) / r2, offset.dot(basis.x) / r1);
    }) as [number, number];
    // The end is moved by whole turns to lie on the right side of the start. From 350° to 10° with
    // sense the arc ends at 370°, a turn of 20°; against it, it ends at 10°, a turn of -340°.
    // Where both trims fall together the remainder is 0, and a full turn takes its place.
    return _conicEdge(
      basis,
      t0,
      sense ? t0 + (modulo(t1 - t0) || TURN) : t0 - (modulo(t0 - t1) || TURN),
    );
  }
  return basis.kind === 'bspline' ? trimmedSpline(basis, trims, sense) : null;
}

function trimmedSpline(
  basis: BSplineCurveData,
  trims: readonly [Trim, Trim],
  sense: boolean,
): Edge | Wire | null {
  const whole = splineOf(basis);
  // This function owns the kernel curve `whole`, and the `finally` frees it on each way out, also
  // when a cut throws or the trims are refused.
  try {
    const [first, last] = trims.map((trim) =>
      'param' in trim ? trim.param : k.curve_closest_point(whole, trim.point)[1],
    ) as [number, number];
    const [low, high] = [Math.min(first, last), Math.max(first, last)];
    // Written as a negation so that NaN is refused as well as a range without length.
    if (!(high - low > 1e-12)) return null;
    const piece = (from: number, to: number) =>
      Edge._fromCurve(kernelCall('read STEP curve', () => ext.trimmed_curve(whole, from, to)));
    const isClosed = _vec(basis.poles[0]!).isClose(basis.poles.at(-1)!);
    // On a closed curve the trims can lie so that the way between them crosses the seam. With a
    // range of 0 to 10, trims 8 and 2 and sense true, the way is 8 to 10 and then 0 to 2, not 2 to
    // 8.
    if (isClosed && sense !== first < last) {
      // The curve runs through the place where its basis starts.
      const ends = k.curve_parameter_range(whole);
      const pieces = [
        ...(high < ends[1] ? [piece(high, ends[1])] : []),
        ...(low > ends[0] ? [piece(ends[0], low)] : []),
      ];
      // Against the basis the same pieces are run in opposite order, each reversed: trims 2 and 8
      // give 2 to 0, then 10 to 8.
      const along = sense ? pieces : pieces.toReversed().map((edge) => edge.reversed());
      return along.length === 1 ? along[0]! : Wire._raw(along);
    }
    const edge = piece(low, high);
    return sense && first <= last ? edge : edge.reversed();
  } finally {
    ext.delete_curve(whole);
  }
}

/**
 * Makes a new kernel curve at each call. `trimmedSpline` deletes its own after cutting, while
 * `_curveShape` hands it to an edge.
 */
const splineOf = ({ poles, knots, weights, degree }: BSplineCurveData): CurveId =>
  kernelCall('read STEP curve', () => _canonicalCurve(poles, knots, degree, weights));
