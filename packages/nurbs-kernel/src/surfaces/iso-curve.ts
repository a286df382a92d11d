/*
 * Cuts a curve out of a surface by holding one parameter fixed, so that the curve's parameter is
 * the surface's other one. Most kinds have an exact answer: a line, a circle, a moved copy of the
 * generating curve, or a spline with blended poles. An offset surface is sampled and fitted
 * instead, and that path throws where no smooth curve is found. The asked range replaces whatever
 * range a reused curve had.
 */
import { evaluateBasis } from '../curves/basis.ts';
import type { Circle, Curve, Line } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import { fromWeighted, toWeighted, type Weighted } from '../curves/refine.ts';
import { movedCurve, turnAround } from '../placements.ts';
import { noResult } from '../runtime/failures.ts';
import {
  add,
  combine,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { surfaceBreaks } from './breaks.ts';
import type { BsplineSurface, Frame, Range, Surface } from './data.ts';
import { pointOnSurface } from './evaluate.ts';

/** The curve of constant u, or of constant v, between two values of the other parameter. */
export function isoCurveOf(
  surface: Surface,
  constantU: boolean,
  at: number,
  [from, to]: Range,
): Curve {
  const line = (origin: Vector, direction: Vector): Line => ({
    kind: 'line',
    origin,
    direction,
    from,
    to,
  });
  const circle = (centre: Vector, x: Vector, y: Vector, radius: number): Circle => ({
    kind: 'circle',
    centre,
    x,
    y,
    radius,
    from,
    to,
  });
  /** A circle around the frame's axis, at a distance from it and a height along it. */
  const around = ({ origin, x, y, z }: Frame, radius: number, height: number) =>
    circle(add(origin, scaled(z, height)), x, y, radius);
  switch (surface.kind) {
    case 'plane': {
      const { origin, x, y } = surface.frame;
      return constantU ? line(add(origin, scaled(x, at)), y) : line(add(origin, scaled(y, at)), x);
    }
    case 'cylinder':
      return constantU
        ? line(pointOnSurface(surface, at, 0), surface.frame.z)
        : around(surface.frame, surface.radius, at);
    case 'cone': {
      const { frame, radius, halfAngle } = surface;
      if (!constantU) {
        return around(frame, radius + at * Math.sin(halfAngle), at * Math.cos(halfAngle));
      }
      // Points at v = 0 and v = 1 lie one unit apart, as v is a length along the slant, so the
      // line keeps the surface's pace.
      const start = pointOnSurface(surface, at, 0);
      return line(start, unit(subtract(pointOnSurface(surface, at, 1), start)));
    }
    case 'sphere': {
      const { frame, radius } = surface;
      // With the outward direction as x and the frame's z as y, the circle's angle is the
      // surface's v: 0 on the equator, a quarter turn at the pole.
      return constantU
        ? circle(frame.origin, outward(frame, at), frame.z, radius)
        : around(frame, radius * Math.cos(at), radius * Math.sin(at));
    }
    case 'torus': {
      const { frame, major, minor } = surface;
      if (!constantU) {
        return around(frame, major + minor * Math.cos(at), minor * Math.sin(at));
      }
      const out = outward(frame, at);
      return circle(add(frame.origin, scaled(out, major)), out, frame.z, minor);
    }
    case 'extrusion':
      if (constantU) return line(pointOn(surface.curve, at), surface.direction);
      return { ...shifted(surface.curve, scaled(surface.direction, at)), from, to };
    case 'revolution': {
      const { curve, origin, axis } = surface;
      if (constantU) return { ...movedCurve(curve, turnAround(origin, axis, at)), from, to };
      // The point's offset is split into a part along the axis, which gives the centre, and one
      // away from it, which gives the radius and the direction of angle 0. So u = 0 falls on the
      // generating curve itself, as in the evaluation.
      const offset = subtract(pointOn(curve, at), origin);
      const foot = scaled(axis, dot(axis, offset));
      const away = subtract(offset, foot);
      const x = unit(away);
      return circle(add(origin, foot), x, cross(axis, x), norm(away));
    }
    case 'bspline':
      // The range must be set here, because splineAcross leaves it at 0 to 0.
      return { ...splineAcross(surface, constantU, at), from, to };
    case 'offset':
      return fittedCurve(surface, constantU, at, [from, to]);
  }
}

const outward = ({ x, y }: Frame, u: number): Vector =>
  combine([0, 0, 0], Math.cos(u), x, Math.sin(u), y);

/**
 * A matrix written row by row, with the shift in the last column.
 */
const shifted = (curve: Curve, [x, y, z]: Vector): Curve =>
  movedCurve(curve, [1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, z, 0, 0, 0, 1]);

/**
 * Fixing one parameter fixes the basis functions in that direction, so each pole of the curve is a
 * blend of degree + 1 surface poles across it. The blend is made with weighted poles, which keeps
 * rational surfaces exact. Degree and knots of the curve are those of the free direction.
 */
function splineAcross(surface: BsplineSurface, constantU: boolean, at: number): Curve {
  const { degreeU, degreeV, knotsU, knotsV, periodicU, periodicV } = surface;
  const countV = knotsV.length - degreeV - 1;
  const net = toWeighted(surface.poles, surface.weights);
  const [degree, knots] = constantU ? [degreeU, knotsU] : [degreeV, knotsV];
  const shares = new Float64Array(degree + 1);
  const first = evaluateBasis(degree, knots, at, 0, shares);
  const count = constantU ? countV : net.length / countV;
  const poles = Array.from({ length: count }, (_, along): Weighted => {
    const sum = [0, 0, 0, 0];
    for (const [k, share] of shares.entries()) {
      // With 5 poles along v, a curve of constant u takes row 2 and column 3 from 2 · 5 + 3 = 13,
      // while one of constant v takes row 3 and column 2 from 3 · 5 + 2 = 17.
      const pole = constantU ? (first + k) * countV + along : along * countV + first + k;
      for (const [axis, value] of net[pole]!.entries()) sum[axis]! += share * value;
    }
    return sum as unknown as Weighted;
  });
  return {
    kind: 'bspline',
    degree: constantU ? degreeV : degreeU,
    knots: constantU ? knotsV : knotsU,
    ...fromWeighted(poles),
    periodic: constantU ? periodicV : periodicU,
    from: 0,
    to: 0,
  };
}

function fittedCurve(surface: Surface, constantU: boolean, at: number, range: Range): Curve {
  const pointAt = (along: number) =>
    constantU ? pointOnSurface(surface, at, along) : pointOnSurface(surface, along, at);
  const breaks = surfaceBreaks(surface, constantU ? 'v' : 'u', range);
  // Measured to the middle, since the ends of a closed curve coincide and would give 0. A full
  // circle of radius 50 gives 100 and so a tolerance of 1e-8, while anything of size 1 or less
  // gets 1e-10.
  const size = distance(pointAt(range[0]), pointAt((range[0] + range[1]) / 2));
  const curve = fitCurve(pointAt, breaks, 1e-10 * Math.max(1, size));
  if (!curve) throw noResult('the offset surface has no smooth curve there');
  return curve;
}
