/*
 * Turns a surface and a pair of parameters into a point, its derivatives and its normal.
 * evaluateSurface picks the formula by kind: turned shapes share one profile routine, splines sum
 * over their poles, and an offset evaluates its basis first, which may itself be an offset.
 * normalOfSurface builds on that and looks beside the place where the derivatives give no clear
 * direction. Splines run through module-level scratch arrays that the next call overwrites, so
 * results are copied out before returning. Weighted poles are kept for each surface object, so its
 * poles and weights must not change once it has been evaluated.
 */
import { evaluateBasis } from '../curves/basis.ts';
import { derivativesOn, wrapInto } from '../curves/evaluate.ts';
import { add, combine, cross, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';
import type {
  BsplineSurface,
  Cone,
  Frame,
  OffsetSurface,
  Range,
  Revolution,
  Surface,
  Torus,
} from './data.ts';

/** A point of a surface with its derivatives by u and v, the second ones where they were asked for. */
export interface SurfacePoint {
  readonly point: Vector;
  readonly u: Vector;
  readonly v: Vector;
  readonly uu: Vector;
  readonly uv: Vector;
  readonly vv: Vector;
}

export function pointOnSurface(surface: Surface, u: number, v: number): Vector {
  if (surface.kind === 'plane')
    return combine(surface.frame.origin, u, surface.frame.x, v, surface.frame.y);
  return evaluateSurface(surface, u, v, 1).point;
}

/** The derivative by u × the derivative by v, at length 1, also at the tip of a cone and the poles of a ball. */
export function normalOfSurface(surface: Surface, u: number, v: number): Vector {
  const at = evaluateSurface(surface, u, v, 1);
  const normal = cross(at.u, at.v);
  const size = norm(normal);
  // The first test catches a derivative by u that is tiny beside the one by v, the second two that
  // are nearly parallel. At the pole of a sphere of radius 2, cos v is about 6e-17, so the size is
  // about 2.4e-16 against a limit of 4e-7, and the direction is sought elsewhere rather than blown
  // up from rounding.
  if (size > 1e-7 * norm(at.v) ** 2 && size > 1e-7 * norm(at.u) * norm(at.v)) {
    return scaled(normal, 1 / size);
  }
  return normalAtSingularity(surface, u, v) ?? unit(normal);
}

/** Where the surface shrinks to a point, the normal is what it tends to from inside the surface's ranges. */
function normalAtSingularity(surface: Surface, u: number, v: number): Vector | undefined {
  if ('frame' in surface) {
    const { x, y } = surface.frame;
    // On a turned shape the derivative by u is this direction times the distance from the axis.
    // The direction itself stays at length 1 where that distance is 0, so it can take the
    // derivative's place in the product.
    const around = combine(ZERO, -Math.sin(u), x, Math.cos(u), y);
    return unit(cross(around, evaluateSurface(surface, u, v, 1).v));
  }
  // The step heads for the farther end, so that two of them stay within the range: from 0 to 2 it
  // is 2e-4 at 0 and −2e-4 at 2. An infinite range counts as length 1.
  const stepInto = ([from, to]: Range, at: number) => {
    const size = Number.isFinite(to - from) ? to - from : 1;
    return (at - from > size / 2 ? -1e-4 : 1e-4) * size;
  };
  const [stepU, stepV] = [stepInto(surface.u, u), stepInto(surface.v, v)];
  for (const [du, dv] of [
    [0, stepV],
    [stepU, 0],
    [stepU, stepV],
  ] as const) {
    const [near, far] = [1, 2].map((steps) => {
      const at = evaluateSurface(surface, u + steps * du, v + steps * dv, 1);
      return unit(cross(at.u, at.v));
    }) as [Vector, Vector];
    // Normals at one and two steps away are extended in a straight line back to no step at all: if
    // they are off by d and 2d, twice the near one less the far one cancels the error. Where
    // either has no length, the next direction is tried.
    if (norm(near) > 0 && norm(far) > 0) return unit(subtract(scaled(near, 2), far));
  }
  return undefined;
}

export function evaluateSurface(
  surface: Surface,
  u: number,
  v: number,
  order: 1 | 2,
): SurfacePoint {
  switch (surface.kind) {
    case 'plane': {
      const { origin, x, y } = surface.frame;
      return { point: combine(origin, u, x, v, y), u: x, v: y, uu: ZERO, uv: ZERO, vv: ZERO };
    }
    case 'cylinder': {
      const { frame, radius } = surface;
      return turnedProfile(order, frame, u, [radius, 0, 0], [v, 1, 0]);
    }
    case 'cone':
      return turnedProfile(order, surface.frame, u, ...profileOfCone(surface, v));
    case 'sphere': {
      const [cos, sin] = [surface.radius * Math.cos(v), surface.radius * Math.sin(v)];
      return turnedProfile(order, surface.frame, u, [cos, -sin, -cos], [sin, cos, -sin]);
    }
    case 'torus':
      return turnedProfile(order, surface.frame, u, ...profileOfTorus(surface, v));
    case 'extrusion': {
      const [point, first, second = ZERO] = derivativesOn(surface.curve, u, order) as Vector[];
      return {
        point: add(point!, scaled(surface.direction, v)),
        u: first!,
        v: surface.direction,
        uu: second,
        uv: ZERO,
        vv: ZERO,
      };
    }
    case 'revolution':
      return evaluateRevolution(surface, u, v, order);
    case 'bspline':
      return evaluateSpline(surface, u, v, order);
    case 'offset':
      return evaluateOffset(surface, u, v, order);
  }
}

/**
 * One shared array serves both for derivatives that are truly zero and for second ones that
 * weren't asked for, so a caller can't tell the two apart.
 */
const ZERO: Vector = [0, 0, 0];

/** How far a profile lies from the axis, or along it, with its first two derivatives. */
type Profile = readonly [value: number, first: number, second: number];

/**
 * Turns a profile, given by its distance from the axis and its height along it, around z by the
 * angle u. The derivatives by u come from turning alone and those by v from the profile's own. A
 * cylinder of radius 3 at u = 0 gives 3y by u, z by v and −3x for the second by u.
 */
function turnedProfile(
  order: 1 | 2,
  frame: Frame,
  u: number,
  away: Profile,
  along: Profile,
): SurfacePoint {
  const { origin, x, y, z } = frame;
  const [cos, sin] = [Math.cos(u), Math.sin(u)];
  const out: Vector = [cos * x[0] + sin * y[0], cos * x[1] + sin * y[1], cos * x[2] + sin * y[2]];
  const around: Vector = [
    cos * y[0] - sin * x[0],
    cos * y[1] - sin * x[1],
    cos * y[2] - sin * x[2],
  ];
  const first = {
    point: combine(origin, away[0], out, along[0], z),
    u: scaled(around, away[0]),
    v: combine(ZERO, away[1], out, along[1], z),
  };
  if (order === 1) return { ...first, uu: ZERO, uv: ZERO, vv: ZERO };
  return {
    ...first,
    uu: scaled(out, -away[0]),
    uv: scaled(around, away[1]),
    vv: combine(ZERO, away[2], out, along[2], z),
  };
}

/**
 * Since v runs along the slant, the derivative by v has length 1. With radius 2 and a half angle
 * of 30°, the distance from the axis is 2 + v / 2, which reaches 0, the tip, at v = −4.
 */
function profileOfCone({ radius, halfAngle }: Cone, v: number): [Profile, Profile] {
  const [cos, sin] = [Math.cos(halfAngle), Math.sin(halfAngle)];
  return [
    [radius + v * sin, sin, 0],
    [v * cos, cos, 0],
  ];
}

function profileOfTorus({ major, minor }: Torus, v: number): [Profile, Profile] {
  const [cos, sin] = [minor * Math.cos(v), minor * Math.sin(v)];
  return [
    [major + cos, -sin, -cos],
    [sin, cos, -sin],
  ];
}

function evaluateRevolution(
  { curve, origin, axis }: Revolution,
  u: number,
  v: number,
  order: number,
): SurfacePoint {
  const [point, first, second = ZERO] = derivativesOn(curve, v, order) as Vector[];
  const [cos, sin] = [Math.cos(u), Math.sin(u)];
  // The part along the axis stays and the rest turns, which holds only for an axis of length 1.
  // Turning is linear, so the curve's derivatives go through the same function as the point, but
  // without the origin taken off.
  const turn = (vector: Vector): Vector => {
    const along = scaled(axis, dot(axis, vector));
    return add(along, combine(ZERO, cos, subtract(vector, along), sin, cross(axis, vector)));
  };
  const away = turn(subtract(point!, origin));
  const byV = turn(first!);
  const byU = cross(axis, away);
  return {
    point: add(origin, away),
    u: byU,
    v: byV,
    uu: cross(axis, byU),
    uv: cross(axis, byV),
    vv: turn(second),
  };
}

/** The B-spline functions along one direction. Whoever integrates or draws runs along lines, so the last ones are kept. */
class LineBasis {
  values = new Float64Array(24);
  #first = 0;
  #knots: readonly number[] = [];
  #degree = 0;
  #place = NaN;
  #order = 0;

  /** Puts the functions' derivatives up to the order into `values`, and answers the number of the first pole that counts. */
  evaluate(degree: number, knots: readonly number[], place: number, order: 1 | 2): number {
    // Values of a higher order also answer a lower one, because the functions come first, then
    // their first derivatives, then the second. Knots are compared as objects, so a list changed
    // in place would go unnoticed. The place starts as NaN, which equals nothing, so the first
    // call always computes.
    const isKnown =
      place === this.#place &&
      knots === this.#knots &&
      degree === this.#degree &&
      order <= this.#order;
    if (isKnown) return this.#first;
    const length = (order + 1) * (degree + 1);
    // The list may be replaced here, so callers must fetch `values` after this call and not
    // before. The initial 24 numbers suffice for second derivatives up to degree 7: 3 · 8.
    if (this.values.length < length) this.values = new Float64Array(length);
    this.#first = evaluateBasis(degree, knots, place, order, this.values);
    [this.#knots, this.#degree, this.#place, this.#order] = [knots, degree, place, order];
    return this.#first;
  }
}

/**
 * Each direction needs its own, as both are read at once, and along a line of constant u one of
 * them stays as it is.
 */
const alongU = new LineBasis();
const alongV = new LineBasis();

/** The weighted point and its derivatives, in the order of `SurfacePoint`, each followed by that of the weight. */
const sums = new Float64Array(24);

/** Most of all that is measured and searched comes through here, so everything is kept in plain numbers. */
function evaluateSpline(surface: BsplineSurface, u: number, v: number, order: 1 | 2): SurfacePoint {
  const { degreeU, degreeV, knotsU, knotsV, periodicU, periodicV, weights } = surface;
  const countU = knotsU.length - degreeU - 1;
  const countV = knotsV.length - degreeV - 1;
  const sizeU = degreeU + 1;
  const sizeV = degreeV + 1;
  const placeU = periodicU ? wrapInto(u, knotsU[degreeU]!, knotsU[countU]!) : u;
  const placeV = periodicV ? wrapInto(v, knotsV[degreeV]!, knotsV[countV]!) : v;
  const firstU = alongU.evaluate(degreeU, knotsU, placeU, order);
  const firstV = alongV.evaluate(degreeV, knotsV, placeV, order);
  const basisU = alongU.values;
  const basisV = alongV.values;
  const net = weightedNetOf(surface);
  const axes = weights ? 4 : 3;
  for (let axis = 0; axis < axes; axis += 1) {
    let point = 0;
    let byU = 0;
    let byV = 0;
    let byUU = 0;
    let byUV = 0;
    let byVV = 0;
    for (let i = 0; i < sizeU; i += 1) {
      // The row's own point, and its derivatives by v.
      let row = 0;
      let rowV = 0;
      let rowVV = 0;
      // Each pole takes four numbers. With 5 poles along v, row 2, column 1 and axis 2 start at 4
      // · (2 · 5 + 1) + 2 = 46, and the next pole in the row is 4 further on.
      let at = 4 * ((firstU + i) * countV + firstV) + axis;
      for (let j = 0; j < sizeV; j += 1, at += 4) {
        const pole = net[at]!;
        row += basisV[j]! * pole;
        rowV += basisV[sizeV + j]! * pole;
        if (order === 2) rowVV += basisV[2 * sizeV + j]! * pole;
      }
      const share = basisU[i]!;
      const slope = basisU[sizeU + i]!;
      point += share * row;
      byU += slope * row;
      byV += share * rowV;
      if (order === 2) {
        byUU += basisU[2 * sizeU + i]! * row;
        byUV += slope * rowV;
        byVV += share * rowVV;
      }
    }
    sums[axis] = point;
    sums[4 + axis] = byU;
    sums[8 + axis] = byV;
    sums[12 + axis] = byUU;
    sums[16 + axis] = byUV;
    sums[20 + axis] = byVV;
  }
  if (weights) divideByWeight(order);
  return {
    point: [sums[0]!, sums[1]!, sums[2]!],
    u: [sums[4]!, sums[5]!, sums[6]!],
    v: [sums[8]!, sums[9]!, sums[10]!],
    uu: order === 1 ? ZERO : [sums[12]!, sums[13]!, sums[14]!],
    uv: order === 1 ? ZERO : [sums[16]!, sums[17]!, sums[18]!],
    vv: order === 1 ? ZERO : [sums[20]!, sums[21]!, sums[22]!],
  };
}

/** Turns the derivatives of the weighted sum into those of the point. */
function divideByWeight(order: 1 | 2): void {
  const byU = sums[7]!;
  const byV = sums[11]!;
  // The order matters: each derivative subtracts lower ones that must already be divided. With a
  // weighted sum of 6, its derivative 5, weight 2 and the weight's derivative 1, the point is 3
  // and its derivative (5 − 1 · 3) / 2 = 1. The weights' own slots, every fourth number, are left
  // alone, as later steps still read them.
  finish(0);
  take(byU, 4, 0);
  finish(4);
  take(byV, 8, 0);
  finish(8);
  if (order === 1) return;
  take(2 * byU, 12, 4);
  take(sums[15]!, 12, 0);
  finish(12);
  take(byU, 16, 8);
  take(byV, 16, 4);
  take(sums[19]!, 16, 0);
  finish(16);
  take(2 * byV, 20, 8);
  take(sums[23]!, 20, 0);
  finish(20);
}

function take(share: number, from: number, of: number): void {
  for (let axis = 0; axis < 3; axis += 1) sums[from + axis]! -= share * sums[of + axis]!;
}

function finish(at: number): void {
  for (let axis = 0; axis < 3; axis += 1) sums[at + axis]! /= sums[3]!;
}

/**
 * Keyed weakly by the surface object, so an entry doesn't keep its surface alive, and a copy of a
 * surface gets a list of its own.
 */
const weightedNets = new WeakMap<BsplineSurface, Float64Array>();

/** The poles times their weights, then the weights, as one list that evaluation can run along. */
function weightedNetOf(surface: BsplineSurface): Float64Array {
  let net = weightedNets.get(surface);
  if (!net) {
    const { poles, weights } = surface;
    net = new Float64Array(4 * poles.length);
    for (const [i, [x, y, z]] of poles.entries()) {
      const w = weights ? weights[i]! : 1;
      net.set([x * w, y * w, z * w, w], 4 * i);
    }
    weightedNets.set(surface, net);
  }
  return net;
}

function evaluateOffset(surface: OffsetSurface, u: number, v: number, order: 1 | 2): SurfacePoint {
  const { basis, distance } = surface;
  // Second derivatives are needed even for order 1, because the normal is made of first ones and
  // its change therefore of second ones.
  const on = evaluateSurface(basis, u, v, 2);
  const across = cross(on.u, on.v);
  const size = norm(across);
  const normal = size > 0 ? scaled(across, 1 / size) : normalOfSurface(basis, u, v);
  // How far the offset moves as the normal turns. The change of the unnormalized normal loses its
  // part along the normal, which alters just the length, and is then divided by that length. Where
  // the length is 0, the turning is left out.
  const turned = (change: Vector): Vector =>
    size > 0
      ? scaled(subtract(change, scaled(normal, dot(normal, change))), distance / size)
      : ZERO;
  const first = {
    point: add(on.point, scaled(normal, distance)),
    u: add(on.u, turned(add(cross(on.uu, on.v), cross(on.u, on.uv)))),
    v: add(on.v, turned(add(cross(on.uv, on.v), cross(on.u, on.vv)))),
  };
  if (order === 1) return { ...first, uu: ZERO, uv: ZERO, vv: ZERO };
  // The second derivatives would need the basis' third: differences serve curvatures and searches well enough.
  const [stepU, stepV] = [surface.u, surface.v].map(
    ([from, to]) => 1e-5 * Math.min(1, Number.isFinite(to - from) ? to - from : 1),
  ) as [number, number];
  // These calls ask for order 1, which ends the recursion. Each pair lies two steps apart, hence
  // the factor 0.5 / step; a range of length 0.2 gives steps of 2e-6.
  const beforeU = evaluateOffset(surface, u - stepU, v, 1);
  const afterU = evaluateOffset(surface, u + stepU, v, 1);
  const beforeV = evaluateOffset(surface, u, v - stepV, 1);
  const afterV = evaluateOffset(surface, u, v + stepV, 1);
  return {
    ...first,
    uu: scaled(subtract(afterU.u, beforeU.u), 0.5 / stepU),
    uv: scaled(subtract(afterU.v, beforeU.v), 0.5 / stepU),
    vv: scaled(subtract(afterV.v, beforeV.v), 0.5 / stepV),
  };
}
