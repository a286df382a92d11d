/*
 * Checks the arguments of a deformation and measures the shape that it acts on. What the caller
 * gave first becomes one of the kinds in `_Source`, with points wrapped in a class of their own so
 * that later steps can branch on it. The range is then settled against the extent measured along
 * the axis, so the shape has to be checked before it is measured. Directions are taken to be unit
 * vectors, since distances along them are plain dot products. The remaining helpers probe where a
 * shape lies, by points on it or by its distance to a sheet.
 */
import { _Body } from '../topology/body.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { Axis } from '../values/axis.ts';
import { Plane } from '../values/plane.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { Polygon } from '../sketches/primitives.ts';

/** What can be bent in space: a solid, a sheet, curves, a point or a list of points. */
export type Deformable = Part | Shell | Edge | Wire | PointLike | readonly PointLike[];

/** What comes of it: a sketch needn't stay flat, and becomes a sheet. */
export type Deformed<Given> = Given extends Part
  ? Part
  : Given extends Shell
    ? Shell
    : Given extends Edge
      ? Edge
      : Given extends Wire
        ? Wire
        : Given extends PointLike
          ? Vector
          : Vector[];

/** Points as they were given: one alone, or a list. */
export class _Points {
  readonly points: readonly Vector[];
  /**
   * Decides the form of the answer: `_run` gives back a bare vector when this is set, and a list
   * otherwise.
   */
  readonly isSingle: boolean;

  constructor(points: readonly Vector[], isSingle: boolean) {
    this.points = points;
    this.isSingle = isSingle;
  }
}

export type _Source = Part | Shell | Edge | Wire | _Points;

export const _isBody = (shape: _Source): shape is Part | Shell => shape instanceof _Body;

/**
 * Edges and wires pass as they are, a part must be valid, and a sheet needs at least one face.
 * Points come last, since `_asPoints` answers null for what it doesn't know, and that null becomes
 * the TypeError.
 */
export function _checkShape(shape: unknown, what: string): _Source {
  if (shape instanceof Edge || shape instanceof Wire) return shape;
  if (shape instanceof Part) {
    shape._requireValid(what);
    return shape;
  }
  if (shape instanceof Shell) {
    if (k.brep_face_count(shape._brep) > 0) return shape;
    throw new ModelingError(`${what}: the shape is empty`);
  }
  const points = _asPoints(shape);
  if (points) return points;
  throw new TypeError(
    `${what}: expected a Part, a Shell, an Edge, a Wire or points, got ${_typeName(shape)}`,
  );
}

/** One point or a list of points; null for anything else. */
export function _asPoints(value: unknown): _Points | null {
  const isOne = isPoint(value);
  // The two forms can't be confused: [1, 2, 3] is one point as its items are numbers, while [[1,
  // 2], [3, 4]] is a list of two. An empty list is neither, and gives null.
  const isList = Array.isArray(value) && value.length > 0 && value.every(isPoint);
  if (!isOne && !isList) return null;
  const points = isOne ? [value] : (value as PointLike[]);
  // `isPoint` looks only at the type of the coordinates, and NaN and Infinity are numbers too, so
  // they are refused here.
  if (!points.every((point) => [...point].every(Number.isFinite))) {
    throw new RangeError('points must have finite coordinates');
  }
  return new _Points(
    points.map((point) => _vec(point)),
    isOne,
  );
}

function isPoint(value: unknown): value is PointLike {
  if (value instanceof Vector) return true;
  // Typed arrays count as points; a DataView is a view as well, but can't be iterated.
  if (!Array.isArray(value) && !(ArrayBuffer.isView(value) && !(value instanceof DataView))) {
    return false;
  }
  const numbers = [...(value as Iterable<unknown>)];
  return (
    (numbers.length === 2 || numbers.length === 3) &&
    numbers.every((number) => typeof number === 'number')
  );
}

export function _angle(angle: unknown, what: string): number {
  if (typeof angle !== 'number') throw new TypeError(`${what}: angle must be a number of degrees`);
  if (!Number.isFinite(angle)) {
    throw new RangeError(`${what}: angle must be a finite number of degrees`);
  }
  // `twist` divides by the angle to get its period, so 0 must not get through. Negative angles do,
  // and turn the other way.
  if (angle === 0) throw new RangeError(`${what}: angle is 0; nothing to do`);
  return angle;
}

/** How close fitted faces and curves follow a deformation, in millimetres. */
const TOLERANCE = 1e-5;

export function _tolerance(tolerance: unknown, what: string): number {
  if (tolerance === undefined || tolerance === null) return TOLERANCE;
  // NaN fails the comparison with 0, so it ends in the error below along with 0, negative numbers
  // and Infinity.
  if (typeof tolerance === 'number' && tolerance > 0 && Number.isFinite(tolerance)) {
    return tolerance;
  }
  throw new RangeError(`${what}: tolerance must be a positive number of millimetres`);
}

/** How large a shape is. */
export function _diagonal(shape: _Source): number {
  if (!(shape instanceof _Points)) return shape.bbox().diagonal;
  // Measured from the first point, so a single point gives 0; `taper` raises its reach to at least
  // 1 for that reason.
  return Math.max(...shape.points.map((point) => point.distanceTo(shape.points[0]!)));
}

/** The lowest and the highest place that the shape reaches along an axis. */
export function _extent(shape: _Source, o: Vector, d: Vector): readonly [lo: number, hi: number] {
  if (shape instanceof _Points) {
    const heights = shape.points.map((point) => point.sub(o).dot(d));
    return [Math.min(...heights), Math.max(...heights)];
  }
  if (!_isBody(shape)) return extentOfCurves(shape, o, d);
  // Along a coordinate axis the bounding box already holds the answer, and no turned copy is
  // needed.
  const at = [...d].findIndex((one) => Math.abs(one) >= 1 - 1e-12);
  if (at >= 0) {
    const { min, max } = shape.bbox();
    const [low, high] = [min, max].map((corner) => [...corner][at]! - [...o][at]!);
    // Against the coordinate axis the ends swap and change sign: for x from -5 to 5, an origin at
    // x = 1 and a direction of -X, low and high are -6 and 4, which gives [-4, 6].
    return [...d][at]! > 0 ? [low!, high!] : [-high!, -low!];
  }
  return scope(() => {
    // Never a zero vector here, because directions along Z have returned above.
    const across = d.cross([0, 0, 1]);
    const turn = new Axis([0, 0, 0], across);
    const degrees = d.angleTo([0, 0, 1]);
    const { min, max } = shape.rotate(turn, degrees).bbox();
    // The origin gets the same turn as the shape, so the difference of their z is the distance
    // along `d`.
    const { z } = o.rotate(across, degrees);
    return [min.z - z, max.z - z] as const;
  });
}

const CURVE_STEPS = 64;
const GOLDEN = (Math.sqrt(5) - 1) / 2;

function extentOfCurves(shape: Edge | Wire, o: Vector, d: Vector): readonly [number, number] {
  const ranges = [...shape.edges()].map((edge) => {
    const [from, to] = edge._range();
    const curve = edge._curve();
    const heightAt = (t: number) => _vec(k.curve_evaluate(curve, t)).sub(o).dot(d);
    // The lowest place is found as the highest of the negated height, with the sign turned back.
    return [-highest((t) => -heightAt(t), from, to), highest(heightAt, from, to)] as const;
  });
  return [Math.min(...ranges.map(([lo]) => lo)), Math.max(...ranges.map(([, hi]) => hi))];
}

/** The largest value of a smooth function: near the largest of some samples, by golden sections. */
function highest(valueAt: (t: number) => number, from: number, to: number): number {
  // The search relies on the highest peak lying next to the best of the 65 samples; only the steps
  // on either side of that sample are refined.
  const places = Array.from(
    { length: CURVE_STEPS + 1 },
    (_, at) => from + ((to - from) * at) / CURVE_STEPS,
  );
  const values = places.map(valueAt);
  const best = Math.max(...values);
  const at = values.indexOf(best);
  let low = places[Math.max(at - 1, 0)]!;
  let high = places[Math.min(at + 1, CURVE_STEPS)]!;
  // Golden sections let one inner place serve again: between 0 and 1 they are 0.382 and 0.618, and
  // once `high` drops to 0.618, the old left place is the new right one. Each step thus needs one
  // new evaluation.
  let [left, right] = [high - GOLDEN * (high - low), low + GOLDEN * (high - low)];
  let [atLeft, atRight] = [valueAt(left), valueAt(right)];
  // Each step keeps 0.618 of the bracket, so 60 of them shrink it to about 3e-13 of its width.
  for (let step = 0; step < 60; step += 1) {
    if (atLeft > atRight) {
      [high, right, atRight] = [right, left, atLeft];
      left = high - GOLDEN * (high - low);
      atLeft = valueAt(left);
    } else {
      [low, left, atLeft] = [left, right, atRight];
      right = low + GOLDEN * (high - low);
      atRight = valueAt(right);
    }
  }
  // The best sample stays in the running because a maximum at an end of the curve is hit by a
  // sample but only approached by the sections.
  return Math.max(best, atLeft, atRight);
}

/**
 * Signed distances along the axis from its origin. `s` is below `e`, but either may lie outside
 * `lo` to `hi`.
 */
export interface _AxialRange {
  /** Where the deformation begins and ends along the axis. */
  readonly s: number;
  readonly e: number;
  /** Where the shape does. */
  readonly lo: number;
  readonly hi: number;
}

export function _range(
  shape: _Source,
  o: Vector,
  d: Vector,
  start: number | null | undefined,
  end: number | null | undefined,
  what: string,
): _AxialRange {
  const [lo, hi] = _extent(shape, o, d);
  // Only null and undefined fall back to the extent, so a start of 0 is kept.
  const [s, e] = [Number(start ?? lo), Number(end ?? hi)];
  if (!Number.isFinite(s) || !Number.isFinite(e)) {
    throw new RangeError(`${what}: start and end must be finite numbers`);
  }
  const arePoints = shape instanceof _Points;
  if (!(e > s)) {
    // A single point has `lo` equal to `hi`, so a missing limit often ends here; the message asks
    // for both instead of complaining about their order.
    if (arePoints && ((start ?? null) === null || (end ?? null) === null)) {
      throw new RangeError(
        `${what}: give start and end for points (the range of the part they belong to); points have no length along the axis to take it from`,
      );
    }
    throw new RangeError(`${what}: end (${_formatG(e)}) must lie beyond start (${_formatG(s)})`);
  }
  // Merely touching the shape isn't enough: a range that starts exactly at `hi` is refused. Points
  // are exempt, as they may belong to a larger part.
  if (!arePoints && (e <= lo || s >= hi)) {
    const [from, to, low, high] = [s, e, lo, hi].map((one) => _formatG(one));
    throw new ModelingError(
      `${what}: the range ${from} to ${to} does not reach the part, which spans ${low} to ${high} (distances along the axis from its origin)`,
    );
  }
  return { s, e, lo, hi };
}

/**
 * Shares of a face's parameter range. They stop short of 0 and 1 because `_samples` takes points
 * on the edges separately.
 */
const FACE_SHARES = [0.05, 0.25, 0.5, 0.75, 0.95];

/** Points all over a shape. */
export function _samples(shape: _Source): Vector[] {
  if (shape instanceof _Points) return [...shape.points];
  const steps = _isBody(shape) ? 8 : 32;
  const onEdges = [...shape.edges()].flatMap((edge) =>
    Array.from({ length: steps + 1 }, (_, at) => edge.pointAt(at / steps)),
  );
  return _isBody(shape) ? [...onEdges, ..._onFaces(shape, FACE_SHARES)] : onEdges;
}

/** Points on the faces of a body: those of a grid over each face's parameters that lie within the face. */
export function _onFaces(body: Part | Shell, shares: readonly number[]): Vector[] {
  return k.brep_faces(body._brep).flatMap((face) => {
    const [[lowU, lowV], [highU, highV]] = k.face_uv_domain(face);
    const places = shares.flatMap((alongU) =>
      shares.map(
        (alongV) => [lowU + alongU * (highU - lowU), lowV + alongV * (highV - lowV)] as const,
      ),
    );
    // A trimmed face needn't fill its rectangle of parameters, so places in holes or beyond its
    // outline are dropped; those on the border stay.
    return places.flatMap(([u, v]) =>
      k.face_classify_uv(face, u, v) === 'outside' ? [] : _vec(k.face_point_at_uv(face, u, v)),
    );
  });
}

/**
 * Whether the shape touches the half plane that begins at an axis and runs towards a unit vector: within `reach` of the
 * axis, and between two positions along it.
 */
export function _reachesHalfPlane(
  shape: _Source,
  o: Vector,
  d: Vector,
  toward: Vector,
  reach: number,
  along: readonly [number, number],
): boolean {
  const tolerance = 1e-9 * Math.max(1, reach);
  if (shape instanceof _Points) {
    const side = toward.cross(d);
    return shape.points.some((point) => {
      const offset = point.sub(o);
      // What is left of the offset without its share along the axis. A point on the axis leaves
      // nothing, and counts as touching.
      const across = offset.sub(d.mul(offset.dot(d)));
      return Math.abs(across.dot(side)) <= tolerance && across.dot(toward) >= -tolerance;
    });
  }
  return scope(() => {
    // The sheet runs 1 further at both ends: positions 0 to 10 give a sheet from -1 to 11, of
    // height 12.
    const [from, to] = [o.add(d.mul(along[0] - 1)), o.add(d.mul(along[1] + 1))];
    // With this normal the plane's y direction is `d`, provided that `toward` is square to it, so
    // the corners below read as distance from the axis and height along it.
    const plane = new Plane(from, toward, toward.cross(d));
    const height = to.sub(from).length;
    const corners = [
      [0, 0],
      [reach, 0],
      [reach, height],
      [0, height],
    ] as const;
    const sheet = Polygon(...corners).moved(plane.location);
    return (_isBody(shape) ? shape.distanceTo(sheet) : sheet.distanceTo(shape)) <= tolerance;
  });
}
