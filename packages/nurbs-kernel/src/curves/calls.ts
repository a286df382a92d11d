import { radians } from '../angles.ts';
import type {
  BoxNumbers,
  CurveId,
  CurveKind,
  CurvePlace,
  CurveRecord,
  NurbsCurveRecord,
  Placement,
  Point,
} from '../records.ts';
import type { Kernel } from '../objects.ts';
import { movedCurve, placementOf, turnAround } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import { cross, norm, unit, type Vector } from '../vectors.ts';
import { curvatureAt, inflections, tightestBends } from './bends.ts';
import { linesAndArcs } from './biarcs.ts';
import { boxOfCurve } from './box.ts';
import { closestOnCurve } from './closest.ts';
import { makeCompatible } from './compatible.ts';
import { cubicAlong } from './cubic.ts';
import type { Circle, Curve, Ellipse } from './data.ts';
import { missOf, withEnds } from './deform-ends.ts';
import { reversed, trimmed } from './ends.ts';
import { derivativesOn, pointOn } from './evaluate.ts';
import { extended } from './extend.ts';
import { helix } from './helix.ts';
import { intersectCurves, selfIntersections } from './intersect.ts';
import { elevate, joinCurves } from './join.ts';
import { lengthBetween, parameterAtLength } from './length.ts';
import { circleAround, ellipseAround, lineBetween, splineOf } from './make.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { offsetInSpace, parallelOf } from './offset.ts';
import { approximateTangents, throughTangents, waypointsOf } from './through-tangents.ts';

const EXTENSIONS = ['natural', 'straight', 'bent'] as const;

const vectorOrNull = ([x, y, z]: readonly number[]): Vector | null =>
  x === undefined ? null : [x, y!, z!];

/** A curve has a range of its own: whatever is measured or found on it lies within. */
export interface CurveCalls {
  delete_curve(curve: CurveId): void;
  /** `copy_curve` gives a curve to own, also of one that belongs to a body. */
  copy_curve(curve: CurveId): CurveId;
  create_line_segment(start: Point, end: Point): CurveId;
  /** A circle around z, from +X, counterclockwise. */
  create_circle(centre: Point, radius: number): CurveId;
  create_ellipse(centre: Point, xRadius: number, yRadius: number): CurveId;
  create_canonical_curve(
    poles: readonly Point[],
    knots: readonly number[],
    multiplicities: readonly number[],
    weights: readonly number[] | null,
    degree: number,
  ): CurveId;
  /** The arc between two angles of the ellipse. */
  ellipse_arc(ellipse: CurveId, start: number, end: number): CurveId;
  trimmed_curve(curve: CurveId, from: number, to: number): CurveId;
  /** Turns the curve round in place. */
  reverse_curve(curve: CurveId): void;
  /** Turns the curve in place, by degrees. */
  rotate(curve: CurveId, point: Point, axis: Point, angle: number): void;
  Axis2Placement(origin: Point, xDirection: Point, yDirection: Point): Placement;
  /** Moves the curve in place from the world's frame to the placement. */
  transform(curve: CurveId, placement: Placement): void;
  /** Curves that run end to end, as one B-spline. */
  join_curves(curves: readonly CurveId[]): CurveId;
  /**
   * The curve made longer by a distance: mode 0 goes on like the curve's own polynomial, 1 straight, 2 with the bend at
   * its end.
   */
  extend_curve(curve: CurveId, distance: number, atStart: boolean, mode: number): CurveId;
  /** Lines and arcs that follow the curve end to end, and how far the two are apart. */
  lines_and_arcs(
    curve: CurveId,
    tolerance: number,
  ): {
    readonly pieces: readonly {
      readonly kind: 'line' | 'arc';
      readonly start: Point;
      readonly mid: Point;
      readonly end: Point;
    }[];
    readonly deviation: number;
  };
  /** The curve with its ends moved and turned, and how far they are from there. An empty list leaves what it stands for. */
  deform_ends(
    curve: CurveId,
    start: readonly number[],
    end: readonly number[],
    startDirection: readonly number[],
    endDirection: readonly number[],
  ): readonly [curve: CurveId, miss: number];
  /** A helix around z from +X, rising from the origin: within 1e-4 mm. Its radius runs evenly from one to the other. */
  create_helix(
    origin: Point,
    height: number,
    startRadius: number,
    endRadius: number,
    turns: number,
    options: { readonly right_handed: boolean },
  ): CurveId;
  /**
   * The curve with each point moved by a distance along tangent × reference, with the same parameters and within the
   * tolerance.
   */
  offset_curve_3d(curve: CurveId, distance: number, reference: Point, tolerance: number): CurveId;
  /** The same curve as a B-spline of at least this degree. */
  elevated_curve(curve: CurveId, degree: number): CurveId;
  /** A B-spline of degree 3 without weights that follows the curve within the tolerance. */
  cubic_curve(curve: CurveId, tolerance: number): CurveId;
  /** Turns the curves in place into B-splines of one degree over the same knots. */
  make_curves_compatible(curves: readonly CurveId[]): void;
  /** The curve through points, given as x, y and z one after the other, with a direction at each. */
  interpolate_tangents(
    points: readonly number[],
    directions: readonly number[],
    degree: number,
  ): readonly [CurveId];
  /** A curve near such points, with fewer control points, and how far it lies off them. */
  approximate_tangents(
    points: readonly number[],
    directions: readonly number[],
    tolerance: number,
  ): readonly [curve: CurveId, deviation: number];
  /**
   * The parallel of a flat curve at a distance to its left, as seen from the tip of the normal, with how far it lies off
   * that distance. There is none where it would fold over itself, and then `fold` is the parameter where it does.
   */
  offset_curve(
    curve: CurveId,
    normal: Point,
    distance: number,
    tolerance: number,
  ): readonly [parallel: CurveId | null, deviation: number, fold: number];
  curve_kind(curve: CurveId): CurveKind;
  curve_data(curve: CurveId, nurbs: true): { readonly kind: 'bspline' } & NurbsCurveRecord;
  curve_data(curve: CurveId, nurbs?: boolean): CurveRecord;
  curve_parameter_range(curve: CurveId): readonly [number, number];
  curve_evaluate(curve: CurveId, parameter: number): Point;
  /** The point, then as many derivatives as asked for. */
  curve_eval(curve: CurveId, parameter: number, derivatives: number): readonly Point[];
  /** The vector to the centre of curvature, as long as the curvature. */
  curve_geometry(curve: CurveId, parameter: number): { readonly curvature: Point };
  curve_closest_point(
    curve: CurveId,
    point: Point,
  ): readonly [point: Point, parameter: number, distance: number];
  curve_length(curve: CurveId, from: number, to: number): number;
  curve_parameter_at_length(curve: CurveId, from: number, length: number): readonly [number];
  curve_box(curve: CurveId, from: number, to: number): BoxNumbers;
  curve_properties(
    curve: CurveId,
    from: number,
    to: number,
    property: 'min_radius' | 'inflections',
    value: number,
    tolerance: number,
  ): readonly CurvePlace[];
  self_intersections(
    curve: CurveId,
    from: number,
    to: number,
    tolerance: number,
  ): readonly CurveMeeting[];
  intersect_curves(
    a: CurveId,
    fromA: number,
    toA: number,
    b: CurveId,
    fromB: number,
    toB: number,
    tolerance: number,
  ): readonly CurveMeeting[];
}

/** Where two curves, or a curve and something else, meet. An overlapping stretch has its other end in `end`. */
interface CurveMeeting {
  /** The parameter on the first curve, then the one on the other. */
  readonly t: readonly [number, number];
  readonly end?: readonly [number, number];
  readonly point: Point;
}

/** The calls that take keywords, as this file writes them: with all arguments in the order of `signatures`. */
export interface PositionalCurveCalls {
  create_helix(
    origin: Point,
    height: number,
    startRadius: number,
    endRadius: number,
    turns: number,
    rightHanded: boolean,
  ): CurveId;
}

export function curveCalls({
  curves,
}: Kernel): Omit<CurveCalls, keyof PositionalCurveCalls> & PositionalCurveCalls {
  const change = (id: number, to: (curve: Curve) => Curve) =>
    curves.replace(id, to(curves.get(id)));
  return {
    delete_curve: (id) => void curves.delete(id),
    copy_curve: (id) => curves.add(curves.get(id)),
    create_line_segment: (start, end) => curves.add(lineBetween(start, end)),
    create_circle: (centre, radius) => curves.add(circleAround(centre, radius)),
    create_ellipse: (centre, x, y) => curves.add(ellipseAround(centre, x, y)),
    create_canonical_curve: (poles, knots, multiplicities, weights, degree) =>
      curves.add(splineOf(poles, knots, multiplicities, weights, degree)),
    ellipse_arc(id, start, end) {
      const ellipse = curves.get(id);
      if (ellipse.kind !== 'ellipse') throw invalidInput(`a ${ellipse.kind} is no ellipse`);
      return curves.add(trimmed(ellipse, radians(start), radians(end)));
    },
    trimmed_curve: (id, from, to) => curves.add(trimmed(curves.get(id), from, to)),
    reverse_curve: (id) => change(id, reversed),
    rotate: (id, point, axis, angle) =>
      change(id, (curve) => movedCurve(curve, turnAround(point, unit(axis), radians(angle)))),
    Axis2Placement: createPlacement,
    transform: (id, { origin, x_dir: x, y_dir: y, z_dir: z }) =>
      change(id, (curve) => movedCurve(curve, placementOf({ origin, x, y, z }))),
    join_curves: (ids) => curves.add(joinCurves(ids.map(curves.get))),
    extend_curve: (id, distance, atStart, mode) =>
      curves.add(extended(curves.get(id), distance, atStart, EXTENSIONS[mode] ?? 'natural')),
    lines_and_arcs: (id, tolerance) => linesAndArcs(curves.get(id), tolerance),
    deform_ends(id, startPoint, endPoint, startDirection, endDirection) {
      const start = { point: vectorOrNull(startPoint), direction: vectorOrNull(startDirection) };
      const end = { point: vectorOrNull(endPoint), direction: vectorOrNull(endDirection) };
      const curve = withEnds(curves.get(id), start, end);
      return [curves.add(curve), missOf(curve, start, end)];
    },
    create_helix: (...how) => curves.add(helix(...how)),
    offset_curve_3d: (id, aside, reference, tolerance) =>
      curves.add(offsetInSpace(curves.get(id), aside, reference, tolerance)),
    elevated_curve: (id, degree) => curves.add(elevate(nurbsFormOf(curves.get(id)), degree)),
    cubic_curve: (id, tolerance) => curves.add(cubicAlong(curves.get(id), tolerance)),
    make_curves_compatible(ids) {
      for (const [at, curve] of makeCompatible(ids.map(curves.get)).entries()) {
        curves.replace(ids[at]!, curve);
      }
    },
    interpolate_tangents: (points, directions, degree) => [
      curves.add(throughTangents(waypointsOf(points, directions, degree))),
    ],
    approximate_tangents(points, directions, tolerance) {
      const [curve, deviation] = approximateTangents(waypointsOf(points, directions), tolerance);
      return [curves.add(curve), deviation];
    },
    offset_curve(id, normal, aside, tolerance) {
      const found = parallelOf(curves.get(id), normal, aside, tolerance);
      return found.curve ? [curves.add(found.curve), found.deviation, 0] : [null, 0, found.fold];
    },

    curve_kind: (id) => curves.get(id).kind,
    curve_data: ((id: number, nurbs = false) =>
      recordOf(curves.get(id), nurbs)) as CurveCalls['curve_data'],
    curve_parameter_range(id) {
      const { from, to } = curves.get(id);
      return [from, to];
    },
    curve_evaluate: (id, t) => pointOn(curves.get(id), t),
    curve_eval: (id, t, derivatives) => derivativesOn(curves.get(id), t, derivatives),
    curve_geometry: (id, t) => ({ curvature: curvatureAt(curves.get(id), t) }),
    curve_closest_point(id, point) {
      const found = closestOnCurve(curves.get(id), point);
      return [found.point, found.t, found.distance];
    },
    curve_length: (id, from, to) => lengthBetween(curves.get(id), from, to),
    curve_parameter_at_length: (id, from, length) => [
      parameterAtLength(curves.get(id), from, length),
    ],
    curve_box(id, from, to): BoxNumbers {
      const [low, high] = boxOfCurve({ ...curves.get(id), from, to });
      return [...low, ...high];
    },
    curve_properties(id, from, to, property) {
      const curve = curves.get(id);
      if (property === 'inflections') return inflections(curve, from, to);
      return tightestBends(curve, from, to).map((t) => ({ t }));
    },
    self_intersections: (id, from, to, tolerance) =>
      selfIntersections({ ...curves.get(id), from, to }, tolerance),
    intersect_curves: (a, fromA, toA, b, fromB, toB, tolerance) =>
      intersectCurves(
        { ...curves.get(a), from: fromA, to: toA },
        { ...curves.get(b), from: fromB, to: toB },
        tolerance,
      ),
  };
}

function createPlacement(origin: Vector, xDirection: Vector, yDirection: Vector): Placement {
  const x = unit(xDirection);
  const z = unit(cross(x, yDirection));
  if (norm(z) === 0) throw invalidInput('the two directions of a placement lie on one line');
  return { origin, x_dir: x, y_dir: cross(z, x), z_dir: z };
}

export function recordOf(curve: Curve, nurbs: boolean): CurveRecord {
  if (!nurbs && curve.kind === 'line') {
    return { kind: 'line', origin: pointOn(curve, curve.from), direction: curve.direction };
  }
  if (!nurbs && curve.kind === 'circle') {
    return { kind: 'circle', placement: placementOfArc(curve), radius: curve.radius };
  }
  if (!nurbs && curve.kind === 'ellipse') {
    const { major, minor } = curve;
    return { kind: 'ellipse', placement: placementOfArc(curve), radius1: major, radius2: minor };
  }
  const { kind, degree, poles, knots, weights } = nurbsFormOf(curve);
  return { kind, degree, poles, knots, weights };
}

const placementOfArc = ({ centre, x, y }: Circle | Ellipse): Placement => ({
  origin: centre,
  x_dir: x,
  y_dir: y,
  z_dir: cross(x, y),
});
