import { radians } from '../angles.ts';
import type { BoxNumbers, CurveCalls, CurveRecord, Placement, RawCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { movedCurve, placementOf, turnAround } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import { cross, norm, unit, type Vector } from '../vectors.ts';
import { curvatureAt, inflections, tightestBends } from './bends.ts';
import { linesAndArcs } from './biarcs.ts';
import { boxOfCurve } from './box.ts';
import { closestOnCurve } from './closest.ts';
import { makeCompatible } from './compatible.ts';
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

export function curveCalls({
  curves,
}: Kernel): Omit<Pick<RawCalls, keyof CurveCalls>, 'intersect_curve_faces'> {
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
