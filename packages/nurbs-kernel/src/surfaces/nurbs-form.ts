/*
 * Builds poles, knots and weights as a tensor product: each kind of surface picks one net along u
 * and one along v, and `product` pairs their poles, with a callback that places each pair in
 * space. Surfaces round about a frame's z go through `turned`, which is `product` with an arc
 * along u. Infinite ends are first replaced by the ranges noted through `rememberUse`, so that
 * call must come before `nurbsSurfaceOf` to have an effect. Splines hand over their own arrays as
 * they are.
 */
import type { NurbsSurfaceRecord } from '../records.ts';
import { arcNet, nurbsFormOf } from '../curves/nurbs-form.ts';
import { add, combine, cross, dot, scaled, subtract, type Vector } from '../vectors.ts';
import type { Frame, Range, Surface } from './data.ts';

interface UVRanges {
  readonly u: Range;
  readonly v: Range;
}

/**
 * The key is the surface object itself, so a copy made by spreading has no entry and falls back to
 * -1 to 1 at its infinite ends.
 */
const usedRanges = new WeakMap<Surface, UVRanges>();

/** Remembers how much of an endless surface is used, for its NURBS form must end somewhere. */
export function rememberUse(surface: Surface, ranges: UVRanges): Surface {
  usedRanges.set(surface, ranges);
  return surface;
}

/** The surface as an exact NURBS surface, or null for those that have none. */
export function nurbsSurfaceOf(surface: Surface): NurbsSurfaceRecord | null {
  const used = usedRanges.get(surface);
  // An end that is finite stays even where a use is remembered: 0 to Infinity with a remembered 2
  // to 7 becomes 0 to 7.
  const u = finite(surface.u, used?.u);
  const v = finite(surface.v, used?.v);
  switch (surface.kind) {
    case 'plane': {
      const { origin, x, y } = surface.frame;
      return product(straight(u), straight(v), (a, b) => combine(origin, a.at, x, b.at, y));
    }
    case 'cylinder':
      return turned(surface.frame, u, straight(v), ({ at }) => [surface.radius, at]);
    // v is measured along the slanted side, not along the axis. With radius 2, a half angle of 30°
    // and v = 4, the profile lies 4 from the axis at height 3.46.
    case 'cone': {
      const [cos, sin] = [Math.cos(surface.halfAngle), Math.sin(surface.halfAngle)];
      return turned(surface.frame, u, straight(v), ({ at }) => [
        surface.radius + at * sin,
        at * cos,
      ]);
    }
    case 'sphere':
      return turned(surface.frame, u, arc(v), ({ x, y }) => [
        surface.radius * x,
        surface.radius * y,
      ]);
    case 'torus':
      return turned(surface.frame, u, arc(v), ({ x, y }) => [
        surface.major + surface.minor * x,
        surface.minor * y,
      ]);
    case 'extrusion': {
      const { direction } = surface;
      const along = curveNet({ ...surface.curve, from: u[0], to: u[1] });
      return product(along, straight(v), ({ pole }, { at }) => add(pole, scaled(direction, at)));
    }
    case 'revolution': {
      const { origin, axis } = surface;
      const along = curveNet({ ...surface.curve, from: v[0], to: v[1] });
      // Each pole is split into its foot on the axis and the arm from there. The arm and its cross
      // product with the axis span the circle's plane, at equal length only if the axis is a unit
      // vector. A pole on the axis has no arm and stays in place all the way round.
      return product(arc(u), along, ({ x, y }, { pole }) => {
        const offset = subtract(pole, origin);
        const foot = scaled(axis, dot(axis, offset));
        const away = subtract(offset, foot);
        return combine(add(origin, foot), x, away, y, cross(axis, away));
      });
    }
    case 'bspline':
      return {
        u_degree: surface.degreeU,
        v_degree: surface.degreeV,
        u_knots: surface.knotsU,
        v_knots: surface.knotsV,
        poles: surface.poles,
        weights: surface.weights,
      };
    case 'offset':
      return null;
  }
}

function finite([from, to]: Range, [usedFrom, usedTo]: Range = [-1, 1]): Range {
  return [Number.isFinite(from) ? from : usedFrom, Number.isFinite(to) ? to : usedTo];
}

/** Poles along one parameter, each with its weight. */
interface Net<Pole> {
  readonly degree: number;
  readonly knots: readonly number[];
  readonly poles: readonly (Pole & { readonly weight: number })[];
}

const straight = ([from, to]: Range): Net<{ readonly at: number }> => ({
  degree: 1,
  knots: [from, from, to, to],
  poles: [from, to].map((at) => ({ at, weight: 1 })),
});

/** The poles of the unit circle. */
function arc([from, to]: Range): Net<{ readonly x: number; readonly y: number }> {
  const { places, weights, knots } = arcNet(from, to);
  return {
    degree: 2,
    knots,
    poles: places.map(([x, y], at) => ({ x, y, weight: weights[at]! })),
  };
}

function curveNet(curve: Parameters<typeof nurbsFormOf>[0]): Net<{ readonly pole: Vector }> {
  const { degree, knots, poles, weights } = nurbsFormOf(curve);
  return { degree, knots, poles: poles.map((pole, at) => ({ pole, weight: weights?.[at] ?? 1 })) };
}

/** A profile of distances from the axis and heights along it, turned around the frame's z. */
function turned<Pole>(
  { origin, x, y, z }: Frame,
  u: Range,
  profile: Net<Pole>,
  placeOf: (pole: Pole) => readonly [away: number, height: number],
): NurbsSurfaceRecord {
  return product(arc(u), profile, (circle, pole) => {
    const [away, height] = placeOf(pole);
    return add(combine(origin, away * circle.x, x, away * circle.y, y), scaled(z, height));
  });
}

function product<U, V>(
  u: Net<U>,
  v: Net<V>,
  poleOf: (alongU: U, alongV: V) => Vector,
): NurbsSurfaceRecord {
  // v runs fastest: pole (i, j) stands at i times the count along v, plus j. `rowsAlong` slices
  // poles by the same order, and the weights below must follow it too.
  const pairs = u.poles.flatMap((alongU) => v.poles.map((alongV) => [alongU, alongV] as const));
  const weights = pairs.map(([alongU, alongV]) => alongU.weight * alongV.weight);
  return {
    u_degree: u.degree,
    v_degree: v.degree,
    u_knots: u.knots,
    v_knots: v.knots,
    poles: pairs.map(([alongU, alongV]) => poleOf(alongU, alongV)),
    weights: weights.every((weight) => weight === 1) ? null : weights,
  };
}
