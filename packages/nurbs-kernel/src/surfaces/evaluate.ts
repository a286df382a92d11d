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
  if (size > 1e-7 * norm(at.v) ** 2 && size > 1e-7 * norm(at.u) * norm(at.v)) {
    return scaled(normal, 1 / size);
  }
  return normalAtSingularity(surface, u, v) ?? unit(normal);
}

/** Where the surface shrinks to a point, the normal is what it tends to from inside the surface's ranges. */
function normalAtSingularity(surface: Surface, u: number, v: number): Vector | undefined {
  if ('frame' in surface) {
    const { x, y } = surface.frame;
    const around = combine(ZERO, -Math.sin(u), x, Math.cos(u), y);
    return unit(cross(around, evaluateSurface(surface, u, v, 1).v));
  }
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

const ZERO: Vector = [0, 0, 0];

/** How far a profile lies from the axis, or along it, with its first two derivatives. */
type Profile = readonly [value: number, first: number, second: number];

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

let basisU = new Float64Array(48);
let basisV = new Float64Array(48);
const column = new Float64Array(12);

/** The derivatives that a point has, as how often by u and by v. */
const DERIVATIVES = [
  [0, 0],
  [1, 0],
  [0, 1],
  [2, 0],
  [1, 1],
  [0, 2],
] as const;

function evaluateSpline(surface: BsplineSurface, u: number, v: number, order: 1 | 2): SurfacePoint {
  const { degreeU, degreeV, knotsU, knotsV, periodicU, periodicV } = surface;
  const countU = knotsU.length - degreeU - 1;
  const countV = knotsV.length - degreeV - 1;
  const sizeU = degreeU + 1;
  const sizeV = degreeV + 1;
  if (basisU.length < 3 * sizeU) basisU = new Float64Array(3 * sizeU);
  if (basisV.length < 3 * sizeV) basisV = new Float64Array(3 * sizeV);
  const placeU = periodicU ? wrapInto(u, knotsU[degreeU]!, knotsU[countU]!) : u;
  const placeV = periodicV ? wrapInto(v, knotsV[degreeV]!, knotsV[countV]!) : v;
  const firstU = evaluateBasis(degreeU, knotsU, placeU, order, basisU);
  const firstV = evaluateBasis(degreeV, knotsV, placeV, order, basisV);
  const net = weightedNetOf(surface);
  if (order === 1) {
    return firstDerivatives(
      net,
      countV,
      [firstU, firstV],
      [sizeU, sizeV],
      surface.weights !== null,
    );
  }
  const sums = new Float64Array(24);
  for (let i = 0; i < sizeU; i += 1) {
    column.fill(0);
    for (let j = 0; j < sizeV; j += 1) {
      const pole = 4 * ((firstU + i) * countV + firstV + j);
      for (let byV = 0; byV <= order; byV += 1) {
        const share = basisV[byV * sizeV + j]!;
        for (let axis = 0; axis < 4; axis += 1)
          column[4 * byV + axis]! += share * net[pole + axis]!;
      }
    }
    for (let k = 0; k < (order === 2 ? 6 : 3); k += 1) {
      const [byU, byV] = DERIVATIVES[k]!;
      const share = basisU[byU * sizeU + i]!;
      for (let axis = 0; axis < 4; axis += 1)
        sums[4 * k + axis]! += share * column[4 * byV + axis]!;
    }
  }
  if (surface.weights) divideByWeight(sums, order);
  return {
    point: [sums[0]!, sums[1]!, sums[2]!],
    u: [sums[4]!, sums[5]!, sums[6]!],
    v: [sums[8]!, sums[9]!, sums[10]!],
    uu: [sums[12]!, sums[13]!, sums[14]!],
    uv: [sums[16]!, sums[17]!, sums[18]!],
    vv: [sums[20]!, sums[21]!, sums[22]!],
  };
}

/** Most of all that is measured and searched comes through here, so everything is kept in plain numbers. */
function firstDerivatives(
  net: Float64Array,
  countV: number,
  [firstU, firstV]: readonly [number, number],
  [sizeU, sizeV]: readonly [number, number],
  isRational: boolean,
): SurfacePoint {
  let [x, y, z, w] = [0, 0, 0, 0];
  let [ux, uy, uz, uw] = [0, 0, 0, 0];
  let [vx, vy, vz, vw] = [0, 0, 0, 0];
  for (let i = 0; i < sizeU; i += 1) {
    // The row's own point, and its derivative by v.
    let [rowX, rowY, rowZ, rowW] = [0, 0, 0, 0];
    let [byX, byY, byZ, byW] = [0, 0, 0, 0];
    let pole = 4 * ((firstU + i) * countV + firstV);
    for (let j = 0; j < sizeV; j += 1, pole += 4) {
      const share = basisV[j]!;
      const slope = basisV[sizeV + j]!;
      rowX += share * net[pole]!;
      rowY += share * net[pole + 1]!;
      rowZ += share * net[pole + 2]!;
      rowW += share * net[pole + 3]!;
      byX += slope * net[pole]!;
      byY += slope * net[pole + 1]!;
      byZ += slope * net[pole + 2]!;
      byW += slope * net[pole + 3]!;
    }
    const share = basisU[i]!;
    const slope = basisU[sizeU + i]!;
    x += share * rowX;
    y += share * rowY;
    z += share * rowZ;
    w += share * rowW;
    ux += slope * rowX;
    uy += slope * rowY;
    uz += slope * rowZ;
    uw += slope * rowW;
    vx += share * byX;
    vy += share * byY;
    vz += share * byZ;
    vw += share * byW;
  }
  if (isRational) {
    x /= w;
    y /= w;
    z /= w;
    ux = (ux - uw * x) / w;
    uy = (uy - uw * y) / w;
    uz = (uz - uw * z) / w;
    vx = (vx - vw * x) / w;
    vy = (vy - vw * y) / w;
    vz = (vz - vw * z) / w;
  }
  return { point: [x, y, z], u: [ux, uy, uz], v: [vx, vy, vz], uu: ZERO, uv: ZERO, vv: ZERO };
}

/** Turns the derivatives of the weighted sum, each followed by that of the weight, into those of their quotient. */
function divideByWeight(sums: Float64Array, order: 1 | 2): void {
  const weight = sums[3]!;
  const [byU, byV] = [sums[7]!, sums[11]!];
  const take = (share: number, from: number, of: number): void => {
    for (let axis = 0; axis < 3; axis += 1) sums[from + axis]! -= share * sums[of + axis]!;
  };
  const finish = (at: number): void => {
    for (let axis = 0; axis < 3; axis += 1) sums[at + axis]! /= weight;
  };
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
  const on = evaluateSurface(basis, u, v, 2);
  const across = cross(on.u, on.v);
  const size = norm(across);
  const normal = size > 0 ? scaled(across, 1 / size) : normalOfSurface(basis, u, v);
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
