/*
 * Reads IGES curve entities as pieces in space, each a kernel curve with its two ends. `segments`
 * looks up the entity, combines its placement with the one around it and picks a reader by type;
 * it is called again for the members of a composite curve and for the base of an offset curve. The
 * readers check their parameters and throw for forms that they don't represent. The rest is
 * geometry on finished curves, where `_sweep`, `_tangent` and `bsplinePoint` find angles,
 * directions and points.
 */
import type { BSplineCurveData, CurveData, Point } from '@zorlen/nurbs-kernel';
import { NotImplementedError } from '../../kernel/errors.ts';
import type { Matrix } from '../../values/matrices.ts';
import { type Vector, _vec } from '../../values/vector.ts';
import { _offsetCurve } from '../body/offset-curve.ts';
import { conic } from './conic.ts';
import type { Entity, Value } from './file.ts';
import type { _Interp } from './interpreter.ts';

/** One run of a curve, in the direction in which it runs. Circles and ellipses run counterclockwise. */
export interface Piece {
  /**
   * The carrier of the piece, which may reach beyond it: a quarter arc holds the whole circle, and
   * `p0` and `p1` cut it.
   */
  readonly curve: CurveData;
  readonly p0: Point;
  readonly p1: Point;
  /** The parameters where a B-spline starts and ends. */
  readonly t0?: number;
  readonly t1?: number;
}

/**
 * The first level is 1, so 65 levels of nesting are read and a deeper one is refused. Without a
 * bound, a curve that refers to itself would recurse until the stack overflows.
 */
const DEEPEST = 65;

/** The pieces of a curve in space, in the order in which they run. */
export function segments(
  interp: _Interp,
  pointer: Value | undefined,
  within: Matrix,
  depth = 1,
): Piece[] {
  if (depth > DEEPEST) {
    throw new RangeError('IGES: composite curves refer to each other in a circle');
  }
  const entity = interp.get(pointer);
  const m = interp.placed(entity, within);
  switch (entity.type) {
    case 100:
      return [arc(interp, entity, m)];
    case 102: {
      const [count] = interp.ints(entity, 0, 1);
      return interp
        .ints(entity, 1, count!)
        .flatMap((member) => segments(interp, member, m, depth + 1));
    }
    case 104:
      return [conic(interp, entity, m)];
    case 106:
      return [wholeOf(polyline(interp, entity, m))];
    case 110: {
      const ends = interp.nums(entity, 0, 6);
      return [line(interp.P(m, ends), interp.P(m, ends.slice(3)))];
    }
    case 112:
      return [wholeOf(parametricSpline(interp, entity, m))];
    case 126:
      return [bsplineCurve(interp, entity, m)];
    case 130:
      return [offsetCurve(interp, entity, m, depth)];
    default:
      throw new NotImplementedError(`curve entity ${entity.type} (DE ${entity.de})`);
  }
}

/** A curve that must consist of one piece. */
export function curve(
  interp: _Interp,
  pointer: Value | undefined,
  m: Matrix,
  use = 'a curve of a surface',
): Piece {
  const pieces = segments(interp, pointer, m);
  if (pieces.length === 1) return pieces[0]!;
  throw new NotImplementedError(`a composite curve (DE ${pointer}) as ${use}`);
}

export const line = (p0: Point, p1: Point): Piece => ({
  curve: { kind: 'line', origin: p0, direction: _vec(p1).sub(p0).toArray() },
  p0,
  p1,
});

/** A spline from its first to its last pole. */
const wholeOf = (spline: BSplineCurveData): Piece => ({
  curve: spline,
  p0: spline.poles[0]!,
  p1: spline.poles.at(-1)!,
  t0: spline.knots[0]!,
  t1: spline.knots.at(-1)!,
});

function arc(interp: _Interp, entity: Entity, m: Matrix): Piece {
  const [height, ...flat] = interp.nums(entity, 0, 7) as [number, ...number[]];
  const pointAt = (at: number) => _vec([flat[at]!, flat[at + 1]!, height]);
  const [centre, start, end] = [pointAt(0), pointAt(2), pointAt(4)];
  const radius = start.sub(centre).length;
  if (!(radius > 0)) {
    throw new RangeError(`IGES: the circular arc at DE ${entity.de} has a radius of 0`);
  }
  const isClosed = end.sub(start).length <= 1e-9 * radius;
  // The start sets the radius and the end is pulled onto that circle: with a start 2 from the
  // centre and an end at 2.001, the piece ends at 2. Otherwise `p1` would lie off its own curve.
  const onCircle = centre.add(end.sub(centre).normalized().mul(radius));
  const origin = interp.P(m, centre.toArray());
  const p0 = interp.P(m, start.toArray());
  // x points from the centre to `p0`, which puts the start at angle 0. z is flipped by `handed`
  // under a mirroring matrix, since the arc has to run counterclockwise around it.
  return {
    curve: {
      kind: 'circle',
      origin,
      z: _vec(interp.D(m, [0, 0, 1]))
        .mul(interp.handed(m))
        .toArray(),
      x: _vec(p0).sub(origin).normalized().toArray(),
      radius: radius * interp.scale(m),
    },
    p0,
    p1: isClosed ? p0 : interp.P(m, onCircle.toArray()),
  };
}

export function bsplineCurve(interp: _Interp, entity: Entity, m: Matrix): Piece {
  const { de } = entity;
  const [last, degree] = interp.ints(entity, 0, 2) as [number, number];
  const count = last + 1;
  if (!(last >= 1 && degree >= 1 && last >= degree)) {
    throw new RangeError(
      `IGES: the B-spline curve at DE ${de} has ${count} control points of degree ${degree}`,
    );
  }
  const isPolynomial = interp.ints(entity, 4, 1)[0] === 1;
  // Knots, weights, points and the two ends of the range lie one after the other: 8 + 4 + 12 + 2 =
  // 26 numbers for 4 points of degree 3.
  const numbers = interp.nums(entity, 6, count + degree + 1 + 4 * count + 2);
  const knots = numbers.slice(0, count + degree + 1);
  const told = numbers.slice(knots.length, knots.length + count);
  if (_decrease(knots)) {
    throw new RangeError(`IGES: the knots of the B-spline curve at DE ${de} decrease`);
  }
  if (!told.every((weight) => weight > 0)) {
    throw new RangeError(`IGES: the B-spline curve at DE ${de} has a weight that is not positive`);
  }
  const poles = _triples(numbers.slice(knots.length + count, -2)).map((pole) => interp.P(m, pole));
  const spline: BSplineCurveData = {
    kind: 'bspline',
    degree,
    poles,
    knots,
    weights: isPolynomial ? null : _weights(told),
  };
  const [from, to] = numbers.slice(-2) as [number, number];
  const [low, high] = _ownRange(spline);
  const clamped = (t: number) => Math.min(Math.max(t, low), high);
  // A range that is empty or turned round stands for the whole curve, and one that reaches too far
  // is cut: on knots from 0 to 1, -0.1 to 0.5 becomes 0 to 0.5.
  const [t0, t1] = from < to ? [clamped(from), clamped(to)] : [low, high];
  return { curve: spline, p0: bsplinePoint(spline, t0), p1: bsplinePoint(spline, t1), t0, t1 };
}

/** The weights, or null where all are alike, which is a polynomial. */
export function _weights(weights: readonly number[]): readonly number[] | null {
  const [first = 1] = weights;
  // A factor common to the weights cancels out in `bsplinePoint`, so equal weights needn't be 1 to
  // be dropped.
  const isPlain = weights.every((weight) => Math.abs(weight - first) <= 1e-12 * first);
  return isPlain ? null : weights;
}

export const _decrease = (knots: readonly number[]): boolean =>
  knots.some((knot, at) => at > 0 && knot < knots[at - 1]!);

/**
 * Numbers left over at the end are dropped: 7 make two triples.
 */
export const _triples = (numbers: readonly number[]): number[][] =>
  Array.from({ length: Math.floor(numbers.length / 3) }, (_, at) =>
    numbers.slice(3 * at, 3 * at + 3),
  );

/**
 * A spline is defined between these two knots; the first and last of the list may lie outside.
 * Four poles of degree 3 give knots 3 and 4.
 */
const _ownRange = ({ degree, knots, poles }: BSplineCurveData): [number, number] => [
  knots[degree]!,
  knots[poles.length]!,
];

export function polyline(interp: _Interp, entity: Entity, m: Matrix): BSplineCurveData {
  const { form, de } = entity;
  if (![11, 12, 63].includes(form)) {
    throw new NotImplementedError(`copious data of form ${form} (DE ${de}) as a curve`);
  }
  const [kind, count] = interp.ints(entity, 0, 2) as [number, number];
  if (count < 2) throw new RangeError(`IGES: the linear path at DE ${de} has fewer than 2 points`);
  const height = interp.nums(entity, 2, 1);
  // Kind 1 has one common height at 2 and pairs from 3 on; kind 2 has triples from 2. Any other
  // kind is read in sixes, of which the first three are the point.
  const [from, size] = kind === 1 ? [3, 2] : [2, kind === 2 ? 3 : 6];
  const numbers = interp.nums(entity, from, size * count);
  const poles = Array.from({ length: count }, (_, at) => {
    const point = numbers.slice(size * at, size * at + Math.min(size, 3));
    return interp.P(m, kind === 1 ? [...point, ...height] : point);
  });
  // Point n sits at parameter n: three points give the knots 0, 0, 1, 2, 2.
  const inner = Array.from({ length: count }, (_, at) => at);
  return { kind: 'bspline', degree: 1, poles, knots: [0, ...inner, count - 1], weights: null };
}

export function parametricSpline(interp: _Interp, entity: Entity, m: Matrix): BSplineCurveData {
  const [count] = interp.ints(entity, 3, 1) as [number];
  if (count < 1) {
    throw new RangeError(`IGES: the parametric spline at DE ${entity.de} has no segments`);
  }
  const breaks = interp.nums(entity, 4, count + 1);
  const numbers = interp.nums(entity, 5 + count, 12 * count);
  const poles = Array.from({ length: count }, (_, at) => {
    const h = breaks[at + 1]! - breaks[at]!;
    const along = [0, 4, 8].map((from) => numbers.slice(12 * at + from, 12 * at + from + 4));
    // Turns each cubic, told by its coefficients from the start of the segment, into four Bézier
    // poles: with b = 3, the rest 0 and h = 1 they are 0, 1, 2 and 3.
    const net = [
      ([a]: number[]) => a!,
      ([a, b]: number[]) => a! + (b! * h) / 3,
      ([a, b, c]: number[]) => a! + (2 * b! * h) / 3 + (c! * h * h) / 3,
      ([a, b, c, d]: number[]) => a! + b! * h + c! * h * h + d! * h ** 3,
    ];
    // The first pole of a later segment is taken to be the last one of the segment before, so it
    // is left out: two segments have 7 poles, which fits the 11 knots of `_cubicKnots`.
    return net.slice(at === 0 ? 0 : 1).map((pole) => interp.P(m, along.map(pole)));
  }).flat();
  return { kind: 'bspline', degree: 3, poles, knots: _cubicKnots(breaks), weights: null };
}

/** The knots of cubic arcs that share their joints. */
export function _cubicKnots(breaks: readonly number[]): number[] {
  return breaks.flatMap((knot, at) =>
    Array.from({ length: at === 0 || at === breaks.length - 1 ? 4 : 3 }, () => knot),
  );
}

export function offsetCurve(interp: _Interp, entity: Entity, m: Matrix, depth: number): Piece {
  const { de } = entity;
  const [flag] = interp.ints(entity, 1, 1);
  if (flag !== 1) {
    throw new NotImplementedError(`an offset curve whose distance varies (DE ${de})`);
  }
  const distance = interp.nums(entity, 5, 1)[0]! * interp.scale(m);
  const normal = _vec(interp.D(m, interp.nums(entity, 9, 3))).mul(interp.handed(m));
  const [base, ...others] = segments(interp, entity.params[0], m, depth + 1);
  if (!base || others.length > 0) {
    throw new NotImplementedError(`an offset of a composite curve (DE ${de})`);
  }
  const moved = _offsetCurve(
    base.curve,
    distance,
    normal.toArray(),
    `DE ${de}`,
    'import IGES offset curve',
  );
  const size = Math.max(1, _vec(base.p0).length);
  const isClosed = _vec(base.p0).distanceTo(base.p1) <= 1e-12 * size;
  const isSpline = moved.kind === 'bspline';
  if (isSpline && base.curve.kind !== 'bspline' && !isClosed) {
    throw new NotImplementedError(
      `an offset of a ${base.curve.kind} arc out of its plane (DE ${de})`,
    );
  }
  // The ends move along tangent × normal: for a line along +x, a normal of +z and a distance of 2
  // they go to -y by 2. A circle counterclockwise around the normal grows with a positive
  // distance.
  const movedEnd = (point: Point, t?: number) => {
    const aside = _tangent(base.curve, point, t).cross(normal).normalized();
    return aside.mul(distance).add(point).toArray();
  };
  const [p0, p1] = [movedEnd(base.p0, base.t0), movedEnd(base.p1, base.t1)];
  const range = isSpline && base.t0 !== undefined ? { t0: base.t0, t1: base.t1! } : {};
  return { curve: moved, p0, p1, ...range };
}

/** The direction in which a curve runs at one of its points, which has the parameter `t` on a B-spline. */
export function _tangent(curve: CurveData, point: Point, t?: number): Vector {
  switch (curve.kind) {
    case 'line':
      return _vec(curve.direction);
    case 'circle':
    case 'ellipse': {
      const { x, y, r1, r2 } = _axes(curve);
      const angle = _angleAt(curve, point);
      return x.mul(-r1 * Math.sin(angle)).add(y.mul(r2 * Math.cos(angle)));
    }
    case 'bspline': {
      const [low, high] = _ownRange(curve);
      const step = 1e-7 * (high - low);
      // Clamped to the range, so at an end the difference is one-sided instead of leaving the
      // curve. The result is no unit vector; `offsetCurve` normalizes what it derives from it.
      const [before, after] = [-step, step].map((by) =>
        bsplinePoint(curve, Math.min(Math.max((t ?? low) + by, low), high)),
      );
      return _vec(after!).sub(before!);
    }
    default:
      throw new NotImplementedError(`an offset of a ${curve.kind}`);
  }
}

type Round = Extract<CurveData, { readonly kind: 'circle' | 'ellipse' }>;

function _axes(curve: Round) {
  const x = _vec(curve.x);
  const [r1, r2] = curve.kind === 'circle' ? [curve.radius, curve.radius] : [curve.r1, curve.r2];
  return { x, y: _vec(curve.z).cross(x), r1, r2 };
}

/** The angle of a point on a circle or an ellipse. */
function _angleAt(curve: Round, point: Point): number {
  const { x, y, r1, r2 } = _axes(curve);
  const offset = _vec(point).sub(curve.origin);
  // Dividing by the radii gives the angle that `_pointAtAngle` takes, not the one seen from the
  // centre: with radii 2 and 1, the point (1.414, 0.707) has 45° and not 27°.
  return Math.atan2(offset.dot(y) / r2, offset.dot(x) / r1);
}

export function _pointAtAngle(curve: Round, angle: number): Point {
  const { x, y, r1, r2 } = _axes(curve);
  return _vec(curve.origin)
    .add(x.mul(r1 * Math.cos(angle)))
    .add(y.mul(r2 * Math.sin(angle)))
    .toArray();
}

/** The turn counterclockwise between two points of a circle or an ellipse: a full turn where they are the same. */
export function _sweep(curve: Round, p0: Point, p1: Point): readonly [from: number, by: number] {
  const turn = 2 * Math.PI;
  const from = _angleAt(curve, p0);
  // The double remainder brings a negative turn into the range from 0 to 2π: from 270° to 90° is
  // 180°. A turn of nearly 0 counts as a full one, so that closed arcs with equal ends come out
  // whole.
  const by = (((_angleAt(curve, p1) - from) % turn) + turn) % turn;
  return [from, by > 1e-9 ? by : turn];
}

/** A point halfway along a piece, and the direction there. */
export function _pointAndTangent({
  curve: told,
  p0,
  p1,
}: Piece): readonly [middle: Point, along: Vector] {
  if (told.kind === 'circle' || told.kind === 'ellipse') {
    const [from, by] = _sweep(told, p0, p1);
    const middle = _pointAtAngle(told, from + by / 2);
    return [middle, _tangent(told, middle)];
  }
  if (told.kind === 'bspline') {
    const { degree, knots, poles } = told;
    const [low, high] = [knots[degree]!, knots[poles.length]!];
    const [t, step] = [(low + high) / 2, 1e-6 * (high - low)];
    const ahead = _vec(bsplinePoint(told, t + step));
    return [bsplinePoint(told, t), ahead.sub(bsplinePoint(told, t - step))];
  }
  return [_vec(p0).add(p1).mul(0.5).toArray(), _vec(p1).sub(p0)];
}

/** The span of knots around a parameter, and what the basis functions weigh there that aren't 0. */
export function _basis(
  knots: readonly number[],
  degree: number,
  parameter: number,
): readonly [span: number, weights: readonly number[]] {
  const last = knots.length - degree - 2;
  const t = Math.min(Math.max(parameter, knots[degree]!), knots[last + 1]!);
  let span = degree;
  // Stops at `last`, so that the end of the range belongs to the last span and not to one past it;
  // `>=` passes over repeated knots.
  while (span < last && t >= knots[span + 1]!) span += 1;
  const weights = [1];
  // Raises the degree step by step (Cox-de Boor), each weight being shared between two of the next
  // degree. Knots 0, 0, 1, 2, 2 with degree 1 at 1.25 give span 2 and the weights 0.75 and 0.25.
  for (let order = 1; order <= degree; order += 1) {
    let saved = 0;
    for (let at = 0; at < order; at += 1) {
      const [left, right] = [knots[span + at + 1 - order]!, knots[span + at + 1]!];
      // Repeated knots can leave an interval of no width, whose share is 0 by convention; dividing
      // would give NaN or infinity.
      const share = right === left ? 0 : weights[at]! / (right - left);
      weights[at] = saved + (right - t) * share;
      saved = (t - left) * share;
    }
    weights.push(saved);
  }
  return [span, weights];
}

export function bsplinePoint(
  { degree: told, poles, knots, weights }: BSplineCurveData,
  t: number,
): Point {
  const degree = Math.trunc(told);
  const [span, basis] = _basis(knots, degree, t);
  const sum = [0, 0, 0, 0];
  for (const [at, value] of basis.entries()) {
    // The basis values belong to the `degree` + 1 poles that end at `span`: span 2 with degree 1
    // takes poles 1 and 2.
    const index = span - degree + at;
    const weight = value * (weights?.[index] ?? 1);
    const pole = poles[index]!;
    for (const axis of [0, 1, 2]) sum[axis]! += weight * pole[axis]!;
    sum[3]! += weight;
  }
  // Dividing by the summed weights is what makes a rational curve come out right; without weights
  // the sum is 1 apart from rounding.
  return [sum[0]! / sum[3]!, sum[1]! / sum[3]!, sum[2]! / sum[3]!];
}
