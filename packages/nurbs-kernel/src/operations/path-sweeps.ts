/*
 * Turns profile curves and a path into swept bodies and gives back the ids under which the kernel
 * keeps them. The two sweeps along a single curve each build a function from path parameter to
 * pose: twelve numbers, first the place and then the three axes, which carry the scale. That
 * function is cut into stretches, checked for room in the bends, and applied to the poles of the
 * profile to get the surfaces. A plain turning sweep first tries an exact construction, and the
 * mitred sweep goes its own way entirely.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { type BrepId, type CurveId, enumerations } from '../records.ts';
import { boxOfCurve } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import type { Weighted } from '../curves/refine.ts';
import type { Kernel } from '../objects.ts';
import { movedCurve } from '../placements.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import {
  add,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { sweepExactly } from './along-path.ts';
import { sweepMitred } from './mitred-path.ts';
import { longestAxisFirst, windingOf } from './planar-faces.ts';
import { bodyOfBands, linkColumns, type Band, type Level } from './skin-body.ts';
import { columnOf } from './skin-surfaces.ts';
import {
  bendsOf,
  carryAxes,
  functionThrough,
  motionAlong,
  placeBy,
  placesWithin,
  poseFrom,
  poseOf,
  turned,
  type Pose,
  type Stretch,
} from './sweep-motion.ts';

/** What curves sweep along a path. The curves stay the caller's. */
export interface PathSweepCalls {
  /**
   * A new body that curves sweep along a path, turning with it, or with `translational` only moving. Anchored at the
   * origin they keep their place to the path; else the centre of their box goes on it. The scale at each parameter of
   * the path is the distance there between the two scale curves.
   */
  curve_sweep(
    curves: readonly CurveId[],
    path: CurveId,
    cap: boolean,
    unused: true,
    alsoUnused: false,
    translational: boolean,
    scaleReference: CurveId | null,
    scaleRule: CurveId | null,
    anchor: number | null,
  ): BrepId;
  /**
   * A new body that a profile in the xy plane sweeps, whose origin goes on the path and whose x axis is told at places
   * along it: three numbers for each parameter. It stands across the path.
   */
  oriented_sweep(
    curves: readonly CurveId[],
    path: CurveId,
    parameters: readonly number[],
    xAxes: readonly number[],
    cap: boolean,
    scales: readonly number[] | null,
  ): BrepId;
  /** A new solid that closed curves sweep along a flat path of lines and arcs, with mitred corners. */
  planar_path_sweep(curves: readonly CurveId[], path: readonly CurveId[], anchor: number): BrepId;
}

export function pathSweepCalls(kernel: Kernel): PathSweepCalls {
  const { oc, bodies, curves } = kernel;
  return {
    curve_sweep(ids, pathId, cap, _, __, translational, reference, rule, anchor) {
      const profile = ids.map(curves.get);
      const path = curves.get(pathId);
      const centre: Vector =
        anchor === enumerations.SweepAnchor.AT_ORIGIN ? [0, 0, 0] : middleOf(profile);
      // The exact way knows neither a scale nor a sweep without turning, so those cases go
      // straight to the general one, as does a path for which it returns nothing.
      if (reference === null && !translational) {
        const exact = sweepExactly(oc, profile, centre, path, cap);
        if (exact) return bodies.add(exact);
      }
      const scaleAt =
        reference === null || rule === null
          ? () => 1
          : distanceBetween(curves.get(reference), curves.get(rule));
      // The frame at the start of the path is the reference: later frames count only by how far
      // they have turned from it.
      const start = unit(derivativesOn(path, path.from, 1)[1]!);
      const axesAt = carryAxes(path, [1, 0, 0]);
      const { x: x0 } = axesAt(path.from);
      const y0 = cross(start, x0);
      const basis: readonly Vector[] = [
        [1, 0, 0],
        [0, 1, 0],
        [0, 0, 1],
      ];
      const poseAt = (t: number): Pose => {
        const scale = scaleAt(t);
        const { x, z } = axesAt(t);
        const y = cross(z, x);
        // Each world axis is taken apart in the start frame and put together again in the frame at
        // t. At the start both frames agree, so the profile begins as it was drawn, whatever its
        // angle to the path.
        const axes = basis.map((axis) =>
          translational
            ? axis
            : add(
                add(scaled(x, dot(axis, x0)), scaled(y, dot(axis, y0))),
                scaled(z, dot(axis, start)),
              ),
        ) as [Vector, Vector, Vector];
        const pose = poseFrom(pointOn(path, t), axes, scale);
        // The shift is where turning and scaling take the centre, seen from the pose's place.
        // Taking it off puts the centre itself on the path: a centre at (6, 0, 0), unturned and
        // unscaled, moves the place by −6 in x. For a centre at the origin it is zero.
        const shift = subtract(placeBy(pose, centre), pose.slice(0, 3) as unknown as Vector);
        return [...subtract(pose.slice(0, 3) as unknown as Vector, shift), ...pose.slice(3)];
      };
      return bodies.add(sweep(oc, profile, path, poseAt, cap));
    },
    oriented_sweep(ids, pathId, parameters, xAxes, cap, scales) {
      const path = curves.get(pathId);
      const given = parameters.map((_, i): Vector => [
        xAxes[3 * i]!,
        xAxes[3 * i + 1]!,
        xAxes[3 * i + 2]!,
      ]);
      // At least two places are needed to interpolate between, and the flat list must hold exactly
      // three numbers for each.
      if (given.length < 2 || xAxes.length !== 3 * parameters.length) {
        throw invalidInput('a sweep needs an axis at each of two places or more');
      }
      const axesAt = carryAxes(path, given[0]!);
      const bends = bendsOf(path);
      let last = 0;
      // Angles around the tangent from the carried axis to the given one; a part of the given axis
      // along the path has no effect. Each angle is unwound against the one before: after 3.1, an
      // angle of −3 becomes 3.28, else the profile would spin back almost a whole round between
      // the two. Neighbouring places must therefore differ by less than half a turn.
      const turns = given.map((axis, i) => {
        const { x, z } = axesAt(parameters[i]!);
        const turn = Math.atan2(dot(cross(x, axis), z), dot(x, axis));
        // The nearest of the angles that stand for the same axis.
        last = turn + 2 * Math.PI * Math.round((last - turn) / (2 * Math.PI));
        return last;
      });
      const turnAt = functionThrough(parameters, turns, bends);
      const scaleAt = scales ? functionThrough(parameters, scales, bends) : () => 1;
      const poseAt = (t: number): Pose => {
        const { x: carried, z } = axesAt(t);
        const x = turned(carried, z, turnAt(t));
        // The profile's x and y axes end up across the path and its z axis along it, which is why
        // the profile has to lie in the xy plane.
        return poseFrom(pointOn(path, t), [x, cross(z, x), z], scaleAt(t));
      };
      return bodies.add(sweep(oc, ids.map(curves.get), path, poseAt, cap));
    },
    planar_path_sweep: (ids, path) =>
      bodies.add(sweepMitred(oc, ids.map(curves.get), path.map(curves.get))),
  };
}

/**
 * The middle of one box around all the curves, not the mean of their middles: spans 0 to 2 and 1
 * to 6 give 3.
 */
function middleOf(curves: readonly Curve[]): Vector {
  const boxes = curves.map(boxOfCurve);
  const middle = (axis: 0 | 1 | 2) =>
    (Math.min(...boxes.map(([low]) => low[axis])) +
      Math.max(...boxes.map(([, high]) => high[axis]))) /
    2;
  return [middle(0), middle(1), middle(2)];
}

/**
 * Both curves are read at the path's own parameter, so their ranges have to match the path's. With
 * x at 0 on one and running from 1 to 2 over 0 to 6 on the other, the scale at 3 is 1.5.
 */
const distanceBetween = (a: Curve, b: Curve) => (t: number) =>
  distance(pointOn(a, t), pointOn(b, t));

function sweep(
  oc: OpenCascadeInstance,
  profile: readonly Curve[],
  path: Curve,
  poseAt: (t: number) => Pose,
  cap: boolean,
): Body {
  const points = profile.flatMap((curve) =>
    Array.from({ length: 9 }, (_, i) =>
      pointOn(curve, curve.from + ((curve.to - curve.from) * i) / 8),
    ),
  );
  // Measured from the origin of the profile's coordinates, since that is the point that a pose
  // puts in place.
  const reach = Math.max(...points.map(norm));
  const stretches = motionAlong(path, poseAt, reach);
  requireRoom(stretches, points);
  return sweptBody(oc, profile, stretches, cap);
}

/** No point of a flat profile may cross its plane backward: it would where the profile reaches beyond the centre of a bend. */
function requireRoom(stretches: readonly Stretch[], points: readonly Vector[]): void {
  const normal = unit(windingOf(points));
  // How fast a point moves toward the side that the profile faces. A point's place is linear in
  // the pose, so the pose's derivative gives its velocity; the normal is turned by the axes alone,
  // without the place.
  const advanceOf = (stretch: Stretch, t: number, point: Vector) => {
    const moved = placeBy([0, 0, 0, ...poseOf(stretch, t, 0).slice(3)], normal);
    return dot(placeBy(poseOf(stretch, t, 1), point), moved);
  };
  const [first] = stretches;
  // A profile may be wound either way, so the points' common motion at the start decides which
  // sign means forward.
  const side = Math.sign(
    points.reduce((sum, point) => sum + advanceOf(first!, first!.knots[0]!, point), 0),
  );
  // Without an enclosed area or a clear direction at the start there is nothing to compare with.
  if (norm(normal) === 0 || side === 0) return;
  // In a bend of radius 10, a point 12 inward moves at 1 − 12/10 = −0.2 of the path's speed, which
  // fails. Exactly 0 passes, so a profile may touch the centre.
  const isFree = stretches.every((stretch) =>
    placesWithin(stretch).every((t) =>
      points.every((point) => side * advanceOf(stretch, t, point) >= 0),
    ),
  );
  if (!isFree) throw noResult('the profile reaches beyond the centre of a bend');
}

function sweptBody(
  oc: OpenCascadeInstance,
  given: readonly Curve[],
  stretches: readonly Stretch[],
  cap: boolean,
): Body {
  const profile = given.map(longestAxisFirst);
  const { columns, nodes } = linkColumns(profile.map((curve) => columnOf([curve])));
  const forms = columns.map(([form]) => form!);
  const bands = stretches.map(({ degree, knots, poses }): Band => ({
    degree,
    knots,
    columns: forms.map(({ poles, weights }) =>
      poles.map((pole, i) => {
        const weight = weights?.[i] ?? 1;
        // The same linearity lets a stretch's degree and knots serve the surface: each pole is
        // placed by each pose. Coordinates are multiplied by the weight, so (2, 0, 0) with weight
        // 0.5 is stored as (1, 0, 0, 0.5).
        return poses.map((pose): Weighted => {
          const [x, y, z] = placeBy(pose, pole);
          return [x * weight, y * weight, z * weight, weight];
        });
      }),
    ),
  }));
  // One end more than there are stretches. Only the last pose of each is read after the first, so
  // a stretch has to begin where the one before it ends.
  const ends = [stretches[0]!.poses[0]!, ...stretches.map(({ poses }) => poses.at(-1)!)];
  const levels = ends.map((pose): Level => ({
    curves: profile.map((curve) => movedCurve(curve, matrixOf(pose))),
    forms: forms.map((form) => ({ ...form, poles: form.poles.map((pole) => placeBy(pose, pole)) })),
  }));
  return bodyOfBands(oc, levels, bands, nodes, cap);
}

/**
 * Row by row: the pose's axes become the first three columns and its place the fourth. A place of
 * (5, 0, 0) with plain axes gives 1, 0, 0, 5 as the first row.
 */
const matrixOf = (pose: Pose): number[] => [
  ...[0, 1, 2].flatMap((i) => [pose[3 + i]!, pose[6 + i]!, pose[9 + i]!, pose[i]!]),
  0,
  0,
  0,
  1,
];
