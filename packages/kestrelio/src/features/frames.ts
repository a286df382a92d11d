import { ext, k } from '../kernel/module.ts';
import type { Edge } from '../topology/edge.ts';
import { _freed } from '../topology/curves.ts';
import type { CurveId } from '@zorlen/nurbs-kernel';
import { Location } from '../values/location.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';

/*
 * Frames that travel along paths.
 */

/** Three perpendicular units. The z axis is the normal of a profile, and points the way that its path starts. */
export type Axes = readonly [x: Vector, y: Vector, z: Vector];

const LEAST_SAMPLES = 64;
const LEAST_PER_SPAN = 4;
const STRAIGHT = 1e-12; // the sine below which two directions are parallel
const STRAIGHT_BEND = 1e-6; // radians over the whole path, at the bend of one place

/** What takes the world's axes to these, and its origin to a point. */
export function _placement([x, y, z]: Axes, { x: px, y: py, z: pz }: Vector): Location {
  return new Location([x.x, y.x, z.x, px, x.y, y.y, z.y, py, x.z, y.z, z.z, pz, 0, 0, 0, 1]);
}

/** Axes around a normal, with the x axis as near to the world's X as it can be, or to Y where the normal is. */
export function _axesAround(normal: Vector): Axes {
  const reference = Math.abs(normal.x) >= 0.9 ? new Vector(0, 1, 0) : new Vector(1, 0, 0);
  const x = _across(reference, normal);
  return [x, normal.cross(x), normal];
}

/** The unit vector across a unit direction that is nearest to another vector. */
export function _across(vector: Vector, direction: Vector): Vector {
  return vector.sub(direction.mul(vector.dot(direction))).normalized();
}

/**
 * The rotation that takes one direction to another: by default the smallest one. An axis at a right angle to both may
 * be given, which tells about what to turn between opposite ones.
 */
export function _turn(
  from: PointLike,
  to: PointLike,
  axis: PointLike | null = null,
): (vector: Vector) => Vector {
  const [a, b] = [_vec(from).normalized(), _vec(to).normalized()];
  const around = axis === null ? axisBetween(a, b) : _vec(axis).normalized();
  if (!around) return (vector) => vector;
  return _rotation(around, Math.atan2(a.cross(b).dot(around), a.dot(b)));
}

function axisBetween(a: Vector, b: Vector): Vector | null {
  const axis = a.cross(b);
  if (axis.length >= STRAIGHT) return axis.normalized();
  if (a.dot(b) > 0) return null;
  return a.cross(Math.abs(a.x) < 0.9 ? [1, 0, 0] : [0, 1, 0]).normalized();
}

/** The rotation about a unit axis through the origin, by radians. */
export function _rotation(axis: Vector, angle: number): (vector: Vector) => Vector {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return (vector) =>
    vector
      .mul(cos)
      .add(axis.cross(vector).mul(sin))
      .add(axis.mul(axis.dot(vector) * (1 - cos)));
}

/** The angle about a unit axis from one direction across it to another, in radians. */
export function _angleAbout(axis: Vector, from: Vector, to: Vector): number {
  return Math.atan2(from.cross(to).dot(axis), from.dot(to));
}

/** Parameters of a curve that tell how it runs: some within each span between its knots. */
export function _sampleParameters(curve: CurveId): number[] {
  const [from, to] = k.curve_parameter_range(curve);
  const { knots } = ext.curve_data(curve, true);
  const inner = new Set(knots.filter((knot) => knot > from && knot < to));
  const bounds = [from, ...[...inner].toSorted((a, b) => a - b), to];
  const spans = bounds.length - 1;
  const per = Math.max(LEAST_PER_SPAN, Math.ceil(LEAST_SAMPLES / spans));
  const samples = bounds.slice(1).flatMap((end, span) => {
    const start = bounds[span]!;
    return Array.from({ length: per }, (_, at) => start + ((end - start) * at) / per);
  });
  return [...samples, to];
}

/** Places along a curve, and the unit directions in which it runs there. */
export interface Samples {
  readonly parameters: readonly number[];
  readonly points: readonly Vector[];
  readonly tangents: readonly Vector[];
  /** The unit directions in which it bends, and null where it runs straight. */
  readonly bends: readonly (Vector | null)[];
}

export function _samplesOf(curve: CurveId, parameters = _sampleParameters(curve)): Samples {
  const evaluated = parameters.map((at) => ext.curve_eval(curve, at, 2).map(_vec));
  const length = ext.curve_length(curve, parameters[0]!, parameters.at(-1)!);
  const tangents = evaluated.map(([, first]) => first!.normalized());
  return {
    parameters,
    points: evaluated.map(([point]) => point!),
    tangents,
    bends: evaluated.map(([, first, second], at) => {
      const tangent = tangents[at]!;
      const bend = second!.sub(tangent.mul(second!.dot(tangent))).div(first!.dot(first!));
      return bend.length * length > STRAIGHT_BEND ? bend.normalized() : null;
    }),
  };
}

/**
 * An x axis at each sample that turns with the path and never about it, beginning with the one nearest to `x0`. By two
 * reflections for each step (Wang, Jüttler, Zheng and Liu 2008), whose error falls with the fourth power of its length.
 */
export function _rotationMinimizing(
  points: readonly Vector[],
  tangents: readonly Vector[],
  x0: Vector,
): Vector[] {
  const axes = [_across(x0, tangents[0]!)];
  for (let i = 0; i + 1 < points.length; i += 1) {
    const step = points[i + 1]!.sub(points[i]!);
    const next = tangents[i + 1]!;
    let x = axes[i]!;
    if (step.dot(step) > 0) {
      x = reflected(x, step);
      const bend = next.sub(reflected(tangents[i]!, step));
      if (bend.dot(bend) > 0) x = reflected(x, bend);
    }
    axes.push(_across(x, next));
  }
  return axes;
}

const reflected = (vector: Vector, normal: Vector) =>
  vector.sub(normal.mul((2 * normal.dot(vector)) / normal.dot(normal)));

/**
 * How many radians a profile must turn about a closed path so that it comes back as it left. The path is given as
 * runs of edges without corners.
 */
export function _closingGain(chains: readonly (readonly Edge[])[], axes: Axes): number {
  const start = chains[0]![0]!.tangentAt(0);
  let x = axes[0];
  let before = start;
  for (const edge of chains.flat()) {
    const { points, tangents } = _freed([edge._copyCurve()], ([curve]) => _samplesOf(curve!));
    const entering = _turn(before, tangents[0]!)(x);
    x = _rotationMinimizing(points, tangents, entering).at(-1)!;
    before = tangents.at(-1)!;
  }
  return _angleAbout(start, _turn(before, start)(x), axes[0]);
}
