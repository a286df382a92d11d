import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import type { BrepId, CurveId, CurvePlace, KernelFace, Point } from '../records.ts';
import type { Box } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { distance, dot, norm, subtract, type Vector } from '../vectors.ts';
import { faceBoxesOf } from './boxes.ts';
import type { Body } from './body.ts';
import { meetingsWithFace } from './curve-meetings.ts';
import type { BodyData } from './data.ts';
import { closestOnFace } from './closest-on-face.ts';
import { compoundOf, extremaOf } from './native-shapes.ts';

/** How far bodies lie from points, curves and each other. Insides don't count: only faces are near. */
export interface DistanceCalls {
  nearest_point(brep: BrepId, point: Point): NearestPoint;
  nearest_curve_points(
    brep: BrepId,
    curve: CurveId,
    from: number,
    to: number,
    seed: number,
  ): NearestPair & { readonly gain: number };
  /** Where the bodies are nearest to each other: at distance 0 where they touch or overlap. */
  nearest_bodies(a: BrepId, b: BrepId): NearestPair;
  intersect_curve_faces(
    curve: CurveId,
    from: number,
    to: number,
    faces: readonly KernelFace[],
    tolerance: number,
  ): readonly CurvePlace[];
}

interface NearestPoint {
  readonly distance: number;
  readonly point: Point;
  readonly face: KernelFace | null;
}

export interface NearestPair {
  readonly distance: number;
  readonly a: Point;
  readonly b: Point;
  readonly face_a: KernelFace | null;
  readonly face_b: KernelFace | null;
}

export function distanceCalls(kernel: Kernel): DistanceCalls {
  const { bodies, curves } = kernel;
  const faceAt = (id: BrepId, index: number) => bodies.get(id).itemsOf(id).faces[index] ?? null;
  return {
    nearest_point(id, target) {
      const { point, face, distance } = nearestOf(bodies.get(id).data, target);
      return { point, distance, face: faceAt(id, face) };
    },
    nearest_curve_points(id, curveId, from, to, seed) {
      const { data } = bodies.get(id);
      const curve = curves.get(curveId);
      const found = nearestAlong(data, curve, from, to, seed);
      return {
        distance: found.distance,
        a: found.point,
        b: pointOn(curve, found.t),
        face_a: faceAt(id, found.face),
        face_b: null,
        gain: found.gain,
      };
    },
    intersect_curve_faces(id, from, to, faces, tolerance) {
      const curve = { ...curves.get(id), from, to };
      return faces
        .flatMap(({ body, index }) =>
          meetingsWithFace(curve, bodies.get(body).data, index, tolerance),
        )
        .toSorted((one, other) => one.t - other.t);
    },
    nearest_bodies(a, b) {
      return settle(kernel, a, b, nativePlace(kernel, bodies.get(a), bodies.get(b)));
    },
  };
}

interface PointOfBody {
  readonly point: Point;
  readonly face: number;
  readonly distance: number;
}

/** The nearest point on a body's faces. */
export function nearestOf(data: BodyData, target: Vector): PointOfBody {
  if (data.faces.length === 0) throw invalidInput('the body has no faces');
  const nearestFirst = faceBoxesOf(data)
    .map((box, face) => ({ face, least: distanceToBox(box, target) }))
    .toSorted((one, other) => one.least - other.least);
  let best: PointOfBody = { point: target, face: -1, distance: Infinity };
  for (const { face, least } of nearestFirst) {
    if (least >= best.distance) break;
    const found = closestOnFace(data, data.faces[face]!, target);
    if (found.distance < best.distance) {
      best = { point: found.point, face, distance: found.distance };
    }
  }
  return best;
}

/** Where a point lies on each face that it lies on. */
export function placesOn(
  data: BodyData,
  target: Vector,
  tolerance: number,
): { readonly face: number; readonly u: number; readonly v: number }[] {
  return faceBoxesOf(data).flatMap(([low, high], face) => {
    const isNear = target.every(
      (at, axis) => at >= low[axis]! - tolerance && at <= high[axis]! + tolerance,
    );
    if (!isNear) return [];
    const { u, v, distance } = closestOnFace(data, data.faces[face]!, target);
    return distance <= tolerance ? [{ face, u, v }] : [];
  });
}

function distanceToBox([low, high]: Box, point: Vector): number {
  const [x, y, z] = point.map((at, axis) => Math.max(low[axis]! - at, at - high[axis]!, 0));
  return norm([x!, y!, z!]);
}

interface PlaceOnCurve extends PointOfBody {
  readonly t: number;
  /** By how much the last step came nearer. */
  readonly gain: number;
}

/**
 * Goes from a place on a curve on to where the curve is nearest. The distance to the nearest point grows along the
 * curve like the distance to that point alone, so its slope is known everywhere, and what is left is to find where the
 * slope changes its sign.
 */
function nearestAlong(
  data: BodyData,
  curve: Curve,
  from: number,
  to: number,
  seed: number,
): PlaceOnCurve {
  const at = (t: number) => {
    const [place, along] = derivativesOn(curve, t, 1) as [Vector, Vector];
    const nearest = nearestOf(data, place);
    return { ...nearest, t, slope: dot(subtract(place, nearest.point), along) };
  };
  let best = at(seed);
  if (best.slope === 0) return { ...best, gain: 0 };
  const forward = best.slope < 0;
  const end = forward ? to : from;
  let near = best;
  let far = best;
  for (let step = (to - from) / 64; far.slope < 0 === forward && far.t !== end; step *= 2) {
    near = far;
    const next = forward ? near.t + step : near.t - step;
    far = at(forward ? Math.min(next, end) : Math.max(next, end));
    if (far.distance < best.distance) best = far;
  }
  // At the curve's end the slope may go on leading down.
  if (far.slope < 0 === forward) return { ...far, gain: 0 };
  let gain = 0;
  let [weightNear, weightFar] = [near.slope, far.slope];
  for (let round = 0; round < 100; round += 1) {
    // The chord's crossing; halving one end's weight keeps the other from standing still.
    const share = weightNear / (weightNear - weightFar);
    const middle = at(near.t + (far.t - near.t) * (round % 4 === 3 ? 0.5 : share));
    gain = Math.max(best.distance - middle.distance, 0);
    if (middle.distance <= best.distance) best = middle;
    if (middle.slope === 0 || middle.t === near.t || middle.t === far.t) break;
    if (middle.slope < 0 === forward) {
      near = middle;
      weightNear = middle.slope;
      weightFar /= 2;
    } else {
      far = middle;
      weightFar = middle.slope;
      weightNear /= 2;
    }
    if (Math.abs(far.t - near.t) <= 1e-14 * Math.max(1, Math.abs(near.t))) break;
  }
  return { ...best, gain };
}

/** A place on the first body where OpenCascade finds the other one nearest. */
function nativePlace({ oc }: Kernel, one: Body, other: Body): Vector {
  using facesOfOne = facesOf(oc, one);
  using facesOfOther = facesOf(oc, other);
  using progress = new oc.Message_ProgressRange();
  const extrema = extremaOf(oc);
  extrema.LoadS1(facesOfOne);
  extrema.LoadS2(facesOfOther);
  extrema.Perform(progress);
  if (!extrema.IsDone() || extrema.NbSolution() === 0) {
    throw noResult('no nearest points were found between the bodies');
  }
  using point = extrema.PointOnShape1(1);
  return [point.X(), point.Y(), point.Z()];
}

/** The faces without what they enclose: a body inside another has a distance from its walls. */
function facesOf(oc: OpenCascadeInstance, { shape }: Body): TopoDS_Shape {
  using faces = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE, faces);
  return compoundOf(
    oc,
    Array.from({ length: faces.Extent() }, (_, at) => faces.FindKey(at + 1)),
  );
}

// Where surfaces only just touch, their nearest points are known to no more than this.
const TOUCHING = 1e-9;

/**
 * Goes from one body to the other and back until nothing is gained: native distances are rough in their last digits.
 */
function settle({ bodies }: Kernel, a: BrepId, b: BrepId, start: Vector): NearestPair {
  const [one, other] = [bodies.get(a), bodies.get(b)];
  let onA = nearestOf(one.data, start);
  let onB = nearestOf(other.data, onA.point);
  for (let round = 0; round < 20; round += 1) {
    const nextA = nearestOf(one.data, onB.point);
    const nextB = nearestOf(other.data, nextA.point);
    if (!(nextB.distance < onB.distance - 1e-15)) break;
    [onA, onB] = [nextA, nextB];
  }
  const between = distance(onA.point, onB.point);
  const touches = between <= TOUCHING;
  return {
    distance: touches ? 0 : between,
    a: onA.point,
    b: touches ? onA.point : onB.point,
    face_a: one.itemsOf(a).faces[onA.face] ?? null,
    face_b: other.itemsOf(b).faces[onB.face] ?? null,
  };
}
