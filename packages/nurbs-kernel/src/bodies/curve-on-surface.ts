/*
 * Turns a curve told in a surface's two parameters into a curve record in space. The parameters
 * are first scaled from the file's units to the kernel's. A plane maps the curve directly, and a
 * line along one parameter becomes an iso-curve of the surface. What remains is composed with the
 * surface point by point and fitted, over the breaks of the flat curve or, for a slanted line,
 * over the stretch that the surface's bounds leave of it.
 */
import { breaksBetween } from '../curves/breaks.ts';
import type { Curve } from '../curves/data.ts';
import { reversed } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import { invalidInput, noResult, notSupported } from '../runtime/failures.ts';
import type { Plane, Surface } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { isoCurveOf } from '../surfaces/iso-curve.ts';
import { periodsOf } from '../surfaces/periods.ts';
import { combine, cross, distance, norm, scaled, type Vector } from '../vectors.ts';
import type { CurveData, FileUnits, SurfaceData } from './record.ts';
import { curveOf, surfaceOf } from './record-geometry.ts';

/** The curve in space that a file tells in the u and v of a surface: exact on planes and along u or v, else a spline. */
export function curveOnSurface(told: SurfaceData, flat: CurveData, units: FileUnits): CurveData {
  const surface = surfaceOf(told);
  const [unitU, unitV] = unitsAlong(told, units);
  if (surface.kind === 'plane') return onPlane(surface, flat, unitU);
  const placed = ([u, v]: Vector): Vector => [unitU * u, unitV * v, 0];
  if (flat.kind !== 'line') {
    const curve = curveOf(flat);
    const breaks = breaksBetween(curve, curve.from, curve.to);
    return fitted(surface, (t) => placed(pointOn(curve, t)), breaks);
  }
  const [origin, direction] = [placed(flat.origin), placed(flat.direction)];
  // The other component must vanish relative to the direction's length, so the test doesn't depend
  // on scale.
  const isAlong = (axis: 0 | 1) => Math.abs(direction[1 - axis]!) <= 1e-12 * norm(direction);
  for (const axis of [0, 1] as const) {
    if (!isAlong(axis)) continue;
    const range = axis === 0 ? surface.u : surface.v;
    // Only the fixed coordinate and the sign of the direction enter: the result spans the
    // surface's whole range and doesn't keep the line's own parameter.
    return dataOf(isoCurveOf(surface, axis === 1, origin[1 - axis]!, range), direction[axis] > 0);
  }
  const place = (t: number) => combine(origin, t, direction, 0, direction);
  return fitted(surface, place, rangeWithin(surface, origin, direction));
}

/** What a step of u and one of v are in the kernel, which measures cones along their side. */
function unitsAlong(surface: SurfaceData, units: FileUnits): readonly [u: number, v: number] {
  const { angle, length } = units;
  const along = (curve: CurveData) => {
    // The length of the direction counts: (3, 4, 0) makes one step of the parameter 5 long.
    if (curve.kind === 'line') return norm(curve.direction);
    return curve.kind === 'bspline' ? 1 : angle;
  };
  switch (surface.kind) {
    case 'plane':
      return [length, length];
    case 'cylinder':
      return [angle, length];
    case 'cone':
      // The file measures v along the axis. At a semi-angle of 60° the cosine is 0.5, so 1 along
      // the axis is 2 along the side.
      return [angle, length / Math.cos(surface.semi_angle)];
    case 'sphere':
    case 'torus':
      return [angle, angle];
    case 'bspline':
      return [1, 1];
    case 'offset':
      return unitsAlong(surface.basis, units);
    case 'extrusion':
      return [along(surface.curve), norm(surface.vector)];
    case 'revolution':
      return [angle, along(surface.curve)];
  }
}

function onPlane(plane: Plane, flat: CurveData, unit: number): CurveData {
  const { x, y, z } = plane.frame;
  const place = ([u, v]: Vector) => pointOnSurface(plane, unit * u, unit * v);
  // Turns directions without the plane's origin or the unit, so the x of a circle keeps its length
  // and the radius alone carries the scale.
  const turned = ([u, v]: Vector) => combine([0, 0, 0], u, x, v, y);
  switch (flat.kind) {
    case 'line': {
      const direction = scaled(turned(flat.direction), unit);
      return { kind: 'line', origin: place(flat.origin), direction };
    }
    case 'circle':
      return {
        ...flat,
        origin: place(flat.origin),
        x: turned(flat.x),
        z,
        radius: unit * flat.radius,
      };
    case 'ellipse': {
      const [r1, r2] = [unit * flat.r1, unit * flat.r2];
      return { ...flat, origin: place(flat.origin), x: turned(flat.x), z, r1, r2 };
    }
    case 'bspline':
      // Moving the poles is exact because the map is affine; knots and weights stay as they are.
      return { ...flat, poles: flat.poles.map(place) };
    default:
      throw notSupported(`a ${flat.kind} told on a plane`, 'export edges as curves in space');
  }
}

function dataOf(curve: Curve, isForward: boolean): CurveData {
  const side = isForward ? 1 : -1;
  switch (curve.kind) {
    case 'line':
      return { kind: 'line', origin: curve.origin, direction: scaled(curve.direction, side) };
    case 'circle': {
      const { centre: origin, x, y, radius } = curve;
      // The record has no y, so the sense of turning lies in z alone: flipping it runs the circle
      // backward from the same x.
      return { kind: 'circle', origin, x, z: scaled(cross(x, y), side), radius };
    }
    case 'ellipse': {
      const { centre: origin, x, y, major: r1, minor: r2 } = curve;
      return { kind: 'ellipse', origin, x, z: scaled(cross(x, y), side), r1, r2 };
    }
    default: {
      const { degree, poles, knots, weights } = nurbsFormOf(isForward ? curve : reversed(curve));
      return { kind: 'bspline', degree, poles, knots, weights };
    }
  }
}

function fitted(
  surface: Surface,
  placeAt: (t: number) => Vector,
  breaks: readonly number[],
): CurveData {
  const pointAt = (t: number) => {
    const [u, v] = placeAt(t);
    return pointOnSurface(surface, u, v);
  };
  // Measured to the middle parameter, as the ends of a closed curve coincide and would give 0. A
  // size of 50 allows an error of 5e-7.
  const size = distance(pointAt(breaks[0]!), pointAt((breaks[0]! + breaks.at(-1)!) / 2));
  const curve = fitCurve(pointAt, breaks, 1e-8 * Math.max(1, size));
  if (!curve) throw noResult('a curve on a surface is not smooth');
  return dataOf(curve, true);
}

/** How far a line reaches on the surface, and around a closed one a turn more on each side. */
function rangeWithin(
  surface: Surface,
  origin: Vector,
  direction: Vector,
): readonly [number, number] {
  const periods = periodsOf(surface);
  const bounds = [surface.u, surface.v].flatMap(([low, high], axis) => {
    const spare = periods[axis] ?? 0;
    // Neither component is 0 here, since lines along u or v were handled before. With u from 0 to
    // 6, a period of 6, origin 1 and direction 2, t runs from -3.5 to 5.5.
    const ends = [low - spare, high + spare].map((end) => (end - origin[axis]!) / direction[axis]!);
    // A negative direction swaps the ends.
    return [ends.toSorted((a, b) => a - b)];
  });
  const from = Math.max(...bounds.map(([start]) => start!));
  const to = Math.min(...bounds.map(([, end]) => end!));
  // Negated so that NaN fails too, as does a range of no length.
  if (!(from < to)) throw invalidInput('a line lies beside the surface that it is told on');
  return [from, to];
}
