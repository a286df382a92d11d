/*
 * Sends a curve to a face by way of its feet, the points of the surface nearest to it, one for
 * each parameter. The curve is first cut into stretches whose feet lie within the face's region,
 * by sampling and then halving. Each stretch gives at most one curve: dropped exactly where the
 * surface is a plane and the kind allows it, fitted through the feet otherwise.
 */
import { breaksBetween } from '../curves/breaks.ts';
import type { Curve } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import { noResult } from '../runtime/failures.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { Plane } from '../surfaces/data.ts';
import { cross, distance, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';
import type { FaceData } from './data.ts';
import { regionOf } from './uv-region.ts';

/** Where the nearest points of a curve run on a face: one curve for each stretch of it that stays on the face. */
export function projectOnFace(curve: Curve, face: FaceData, tolerance: number): Curve[] {
  const { surface } = face;
  const footOf = (t: number) => closestOnSurface(surface, pointOn(curve, t));
  const region = regionOf(face);
  const isOn = (t: number) => {
    const { u, v } = footOf(t);
    return region.classify(u, v) !== 'outside';
  };
  return stretchesWhere(isOn, curve).flatMap(([from, to]) => {
    // The middle is needed too, since the ends of a closed stretch have the same foot.
    const points = [from, (from + to) / 2, to].map((t) => footOf(t).point);
    // A curve square to the face leaves a point alone.
    if (distance(points[0]!, points[1]!) + distance(points[1]!, points[2]!) <= tolerance) return [];
    const exact = surface.kind === 'plane' && onPlane(trimmed(curve, from, to), surface);
    if (exact) return [exact];
    const fitted = fitCurve((t) => footOf(t).point, breaksBetween(curve, from, to), tolerance);
    if (!fitted) throw noResult('the curve passes places that are as near to the face elsewhere');
    return [fitted];
  });
}

/**
 * Places tested in each piece between breaks; a change of the test shows only when two neighbours
 * differ.
 */
const SAMPLES = 32;

/** The stretches of the curve where the test holds, with their ends found exactly. */
export function stretchesWhere(
  test: (t: number) => boolean,
  curve: Curve,
): [from: number, to: number][] {
  const breaks = breaksBetween(curve, curve.from, curve.to);
  const places = breaks.slice(1).flatMap((end, at) => {
    const start = breaks[at]!;
    return Array.from({ length: SAMPLES }, (_, k) => start + ((end - start) * k) / SAMPLES);
  });
  // The pieces give their starts but not their ends, so the last end is added: 0, 1/32 and so on
  // to 31/32, then 1.
  places.push(curve.to);
  const stretches: [from: number, to: number][] = [];
  let before = test(places[0]!);
  let start = places[0]!;
  for (const [at, place] of places.slice(1).entries()) {
    const here = test(place);
    if (here !== before) {
      const border = borderBetween(test, places[at]!, place, before);
      if (before) stretches.push([start, border]);
      start = border;
      before = here;
    }
  }
  if (before) stretches.push([start, curve.to]);
  return stretches;
}

function borderBetween(
  test: (t: number) => boolean,
  from: number,
  to: number,
  atFrom: boolean,
): number {
  let [low, high] = [from, to];
  // 52 halvings narrow the gap to about the precision of a double.
  for (let round = 0; round < 52; round += 1) {
    const middle = (low + high) / 2;
    if (test(middle) === atFrom) low = middle;
    else high = middle;
  }
  // The test holds at the side returned, so a stretch never ends on a place outside it.
  return atFrom ? low : high;
}

/** Lines, circles level with the plane and splines keep their kind. */
function onPlane(curve: Curve, { frame }: Plane): Curve | null {
  const normal = cross(frame.x, frame.y);
  const drop = (point: Vector): Vector =>
    subtract(point, scaled(normal, dot(subtract(point, frame.origin), normal)));
  if (curve.kind === 'line') {
    const [start, end] = [curve.from, curve.to].map((t) => drop(pointOn(curve, t))) as [
      Vector,
      Vector,
    ];
    const along = subtract(end, start);
    return { kind: 'line', origin: start, direction: unit(along), from: 0, to: norm(along) };
  }
  // Dropping is an affine map, so moving the poles moves the whole spline exactly, with knots and
  // weights kept.
  if (curve.kind === 'bspline') return { ...curve, poles: curve.poles.map(drop) };
  // A tilted circle would become an ellipse, so null leaves it to the fit.
  const isLevel = norm(cross(cross(curve.x, curve.y), normal)) <= 1e-12;
  if (!isLevel) return null;
  return { ...curve, centre: drop(curve.centre) };
}
