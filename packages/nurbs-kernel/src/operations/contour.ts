import type { BodyData } from '../bodies/data.ts';
import { nearestOf } from '../bodies/distance.ts';
import { type EdgeUse, normalAt, usesOf } from '../bodies/edge-angles.ts';
import { stretchesWhere } from '../bodies/projection.ts';
import { breaksBetween } from '../curves/breaks.ts';
import { closestOnCurve } from '../curves/closest.ts';
import type { Curve } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { Surface } from '../surfaces/data.ts';
import { evaluateSurface, normalOfSurface } from '../surfaces/evaluate.ts';
import { isoCurveOf } from '../surfaces/iso-curve.ts';
import { add, cross, dot, norm, scaled, unit, type Vector } from '../vectors.ts';

/** The stretches of edges between a face that looks to the viewer and one that doesn't. A face that is seen edge-on doesn't. */
export function contourEdgesOf(data: BodyData, towardsViewer: Vector): Curve[] {
  const looksAt = (side: EdgeUse, at: number) => facingOf(towardsViewer, side, at) > 0;
  return stretchesBetween(data, looksAt, () => true);
}

/**
 * The stretches of edges that a drawing shows between faces that continue each other. A wall that is seen edge-on is a line
 * there, also between two rounds that both turn away. `counts` tells which edges are looked at.
 */
export function drawnContourEdgesOf(
  data: BodyData,
  towardsViewer: Vector,
  counts: (edge: number) => boolean,
): Curve[] {
  return stretchesBetween(data, (side, at) => facingOf(towardsViewer, side, at), counts);
}

/** The stretches of edges on which the faces beside them differ. */
function stretchesBetween(
  data: BodyData,
  sideAt: (side: EdgeUse, at: number) => unknown,
  counts: (edge: number) => boolean,
): Curve[] {
  return usesOf(data).flatMap((sides, edge) => {
    const { curve } = data.edges[edge]!;
    const [one, other] = sides;
    if (!curve || !one || !other || one.face === other.face || !counts(edge)) return [];
    const isContour = (at: number) => sideAt(one, at) !== sideAt(other, at);
    // Close to the pole of a ball it can't be told, so a stretch that comes so near to an end goes on to it.
    const least = 1e-5 * (curve.to - curve.from);
    return stretchesWhere(isContour, curve).flatMap(([from, to]) => {
      const start = from - curve.from < least ? curve.from : from;
      const end = curve.to - to < least ? curve.to : to;
      return end - start > least ? [trimmed(curve, start, end)] : [];
    });
  });
}

/** 1 where a face looks to the viewer beside its edge, -1 where it looks away, and 0 where it is seen edge-on. */
function facingOf(towardsViewer: Vector, side: EdgeUse, at: number): number {
  const facing = dot(normalAt(side, at), towardsViewer);
  if (Math.abs(facing) > EDGE_ON) return Math.sign(facing);
  // A rounded edge begins square to the view where it meets a wall that is seen edge-on.
  const { face, use } = side;
  const [place, along] = derivativesOn(use.uv, at, 1) as [Vector, Vector];
  const left = scaled(unit([-along[1], along[0], 0]), use.forward ? ASIDE : -ASIDE);
  const normal = normalOfSurface(face.surface, place[0] + left[0], place[1] + left[1]);
  const aside = dot(normal, towardsViewer) * (face.natural ? 1 : -1);
  return Math.abs(aside) > EDGE_ON ? Math.sign(aside) : 0;
}

const EDGE_ON = 1e-9;
const ASIDE = 1e-3; // in the surface's parameters: radians or millimetres

/**
 * The contours within round faces, made exact from rough ones, or null for one that isn't within a face: OpenCascade
 * also tells edges of faces that are seen edge-on.
 */
export function exactContour(
  data: BodyData,
  rough: Curve,
  towardsViewer: Vector,
  size: number,
): Curve | null {
  const middle = pointOn(rough, (rough.from + rough.to) / 2);
  const { surface } = data.faces[nearestOf(data, middle).face]!;
  if (surface.kind === 'plane' || isOnEdge(data, middle, 1e-6 * size)) return null;
  if (rough.kind !== 'bspline') return rough;
  const placeAt = (t: number) => onContour(surface, pointOn(rough, t), towardsViewer);
  return (
    alongSurface(surface, rough, placeAt) ??
    fitCurve((t) => placeAt(t).point, breaksBetween(rough, rough.from, rough.to), 1e-7 * size) ??
    rough
  );
}

function isOnEdge(data: BodyData, point: Vector, tolerance: number): boolean {
  return usesOf(data).some((uses, edge) => {
    const { curve } = data.edges[edge]!;
    const faces = new Set(uses.map(({ face }) => face));
    return curve !== null && faces.size > 1 && closestOnCurve(curve, point).distance <= tolerance;
  });
}

interface Place {
  readonly u: number;
  readonly v: number;
  readonly point: Vector;
}

/** Goes from near a contour the short way to where the normal is square to the view. */
function onContour(surface: Surface, near: Vector, towardsViewer: Vector): Place {
  let { u, v } = closestOnSurface(surface, near);
  for (let round = 0; round < 20; round += 1) {
    const at = evaluateSurface(surface, u, v, 2);
    const facing = dot(cross(at.u, at.v), towardsViewer);
    const slopeU = dot(add(cross(at.uu, at.v), cross(at.u, at.uv)), towardsViewer);
    const slopeV = dot(add(cross(at.uv, at.v), cross(at.u, at.vv)), towardsViewer);
    const [e, f, g] = [dot(at.u, at.u), dot(at.u, at.v), dot(at.v, at.v)];
    const [alongU, alongV] = [g * slopeU - f * slopeV, e * slopeV - f * slopeU];
    const steepness = slopeU * alongU + slopeV * alongV;
    if (!(steepness > 0) || Math.abs(facing) <= 1e-14 * norm(at.u) * norm(at.v)) break;
    u -= (facing * alongU) / steepness;
    v -= (facing * alongV) / steepness;
  }
  return { u, v, point: evaluateSurface(surface, u, v, 1).point };
}

const TURN = 2 * Math.PI;
const SAMPLES = 24;

/** A contour along a line of constant u or v is exactly that: of a ring that is seen along its axis, a circle. */
function alongSurface(surface: Surface, rough: Curve, placeAt: (t: number) => Place): Curve | null {
  // Places off the ends, where contours may cross and the way to one of them is lost.
  const places = Array.from({ length: SAMPLES }, (_, at) =>
    placeAt(rough.from + ((at + 0.5) / SAMPLES) * (rough.to - rough.from)),
  );
  const [first] = places as [Place];
  for (const constant of ['u', 'v'] as const) {
    const along = constant === 'u' ? 'v' : 'u';
    const isConstant = places.every(
      (place) => Math.abs(Math.sin((place[constant] - first[constant]) / 2)) < 1e-7,
    );
    if (!isConstant) continue;
    const ends = [rough.from, rough.to].map((t) => closestOnSurface(surface, pointOn(rough, t)));
    // Angles may jump by a turn on the way, so the steps are added up.
    const steps = [ends[0]!, ...places, ends[1]!].map((place) => place[along]);
    const length = steps.slice(1).reduce((sum, to, at) => {
      const step = to - steps[at]!;
      return sum + (Math.abs(step) > TURN / 2 ? step - Math.sign(step) * TURN : step);
    }, 0);
    const range = [steps[0]!, steps[0]! + length] as const;
    return isoCurveOf(surface, constant === 'u', first[constant], [
      Math.min(...range),
      Math.max(...range),
    ]);
  }
  return null;
}
