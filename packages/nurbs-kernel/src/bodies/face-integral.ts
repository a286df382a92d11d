import { boxOfCurve } from '../curves/box.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { checkTime } from '../runtime/deadline.ts';
import { gaussRule, integrate, type Integral } from '../quadrature.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { Curve } from '../curves/data.ts';
import type { Surface } from '../surfaces/data.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { periodsOf } from '../surfaces/periods.ts';
import type { Vector } from '../vectors.ts';
import type { CoEdge, FaceData } from './data.ts';
import { type Knots, stretchesOf } from './rim-stretches.ts';
import { integrateStrips, stripsOf } from './strip-integral.ts';

/**
 * What is integrated over a face, all at once: the area (0) and its moments (1 to 3), then, by the theorem of Gauss,
 * what the face adds to the volume in three ways (4 to 6), to the volume's moments (7 to 9) and to its second ones,
 * xx, yy, zz, yz, zx and xy (10 to 15). The latter count the surface's own normal as the outward one.
 */
export const QUANTITIES = 16;

export interface FaceIntegral extends Integral {
  /** False where the rim doesn't come back to its start in u and v, or where the rules would never have ended. */
  readonly isComplete: boolean;
}

/** Enough for a free-form face with hundreds of knots, and a few seconds at most. */
const MAX_STRETCHES = 200_000;

/** Positions count from `origin`. */
export function integrateFace(
  face: FaceData,
  origin: Vector,
  isAccurate: (errors: Float64Array) => boolean,
): FaceIntegral {
  const { surface } = face;
  let left = MAX_STRETCHES;
  const isFineEnough = (errors: Float64Array): boolean => {
    left -= 1;
    if (left % 4096 === 0) checkTime();
    return left < 0 || isAccurate(errors);
  };
  const places = exactPlaces(surface);
  const found =
    places > 0
      ? integrateAlongRim(face, origin, places, isFineEnough)
      : integrateStrips(
          stripsOf(face),
          (u, v, factor, into) => addIntegrand(surface, u, v, origin, factor, into),
          QUANTITIES,
          isFineEnough,
        );
  return { ...found, isComplete: left >= 0 && seamCrossing(face) === undefined };
}

/**
 * Integrates by the theorem of Green: along the rim, what lies between it and a line of constant v. The outer integral
 * adapts itself, the inner one has a rule that is exact.
 */
function integrateAlongRim(
  { surface, loops }: FaceData,
  origin: Vector,
  places: number,
  isFineEnough: (errors: Float64Array) => boolean,
): Integral {
  const sums = new Float64Array(QUANTITIES);
  const errors = new Float64Array(QUANTITIES);
  const base = baseOf(loops.flat());
  const rule = gaussRule(places);
  for (const { uv, forward } of loops.flat()) {
    if (uv.kind === 'line' && Math.abs(uv.direction[0]) < 1e-15) continue; // u stays: nothing to sweep over
    const integrand = (t: number, into: Float64Array) => {
      const [[u, v], [speed]] = derivativesOn(uv, t, 1) as [Vector, Vector];
      const reach = v - base;
      // Angles are smooth enough for the rule over a quarter turn.
      const parts = isAngular(surface) ? Math.ceil(Math.abs(reach) / (Math.PI / 2)) : 1;
      const step = reach / Math.max(parts, 1);
      for (let part = 0; part < parts; part += 1) {
        for (let i = 0; i < places; i += 1) {
          const factor = (forward ? -speed : speed) * step * rule.weights[i]!;
          addIntegrand(surface, u, base + step * (part + rule.places[i]!), origin, factor, into);
        }
      }
    };
    const ends = stretchesOf(uv, knotsAlong(surface, uv));
    for (const [i, end] of ends.slice(1).entries()) {
      const piece = integrate(integrand, QUANTITIES, [ends[i]!, end], isFineEnough, 12);
      for (let k = 0; k < QUANTITIES; k += 1) {
        sums[k]! += piece.sums[k]!;
        errors[k]! += piece.errors[k]!;
      }
    }
  }
  return { sums, errors };
}

/** The knots of extruded curves: the other surfaces with an exact rule have none. */
function knotsAlong(surface: Surface, uv: Curve): Knots {
  if (surface.kind !== 'extrusion') return { u: [], v: [] };
  const [low, high] = boxOfCurve(uv);
  return { u: surfaceBreaks(surface, 'u', [low[0], high[0]]), v: [] };
}

/** A value of v that the whole face can count from. */
function baseOf(rim: readonly CoEdge[]): number {
  return rim[0] ? pointOn(rim[0].uv, rim[0].uv.from)[1] : 0;
}

/**
 * The direction, "u" or "v", in which the rim leaps by a whole turn: it crosses the seam of a surface that closes up,
 * where an edge along the seam should lead it back. What such a rim encloses can't be told.
 */
export function seamCrossing({ surface, loops }: FaceData): 'u' | 'v' | undefined {
  const periods = periodsOf(surface);
  for (const loop of loops) {
    for (const [index, after] of loop.entries()) {
      const before = loop.at(index - 1)!;
      const end = pointOn(before.uv, before.forward ? before.uv.to : before.uv.from);
      const start = pointOn(after.uv, after.forward ? after.uv.from : after.uv.to);
      // Ends of neighbouring edges also lie apart by their tolerance.
      const axis = periods.findIndex(
        (period, at) => period !== null && !(Math.abs(end[at]! - start[at]!) < period / 4),
      );
      if (axis >= 0) return axis === 0 ? 'u' : 'v';
    }
  }
  return undefined;
}

const isAngular = ({ kind }: Surface) => kind === 'sphere' || kind === 'torus';

/** How many places of a Gauss rule integrate all quantities along v exactly; 0 where no count does. */
function exactPlaces({ kind }: Surface): number {
  switch (kind) {
    case 'plane':
    case 'cylinder':
    case 'extrusion':
      return 2; // cubes of what is linear in v
    case 'cone':
      return 3; // the radius comes in once more
    case 'sphere':
    case 'torus':
      return 12; // to the last digit
    default:
      return 0;
  }
}

function addIntegrand(
  surface: Surface,
  u: number,
  v: number,
  origin: Vector,
  factor: number,
  into: Float64Array,
): void {
  const at = evaluateSurface(surface, u, v, 1);
  const x = at.point[0] - origin[0];
  const y = at.point[1] - origin[1];
  const z = at.point[2] - origin[2];
  const nx = (at.u[1] * at.v[2] - at.u[2] * at.v[1]) * factor;
  const ny = (at.u[2] * at.v[0] - at.u[0] * at.v[2]) * factor;
  const nz = (at.u[0] * at.v[1] - at.u[1] * at.v[0]) * factor;
  const area = Math.sqrt(nx * nx + ny * ny + nz * nz) * Math.sign(factor);
  into[0]! += area;
  into[1]! += area * x;
  into[2]! += area * y;
  into[3]! += area * z;
  into[4]! += x * nx;
  into[5]! += y * ny;
  into[6]! += z * nz;
  into[7]! += (x * x * nx) / 2;
  into[8]! += (y * y * ny) / 2;
  into[9]! += (z * z * nz) / 2;
  into[10]! += (x * x * x * nx) / 3;
  into[11]! += (y * y * y * ny) / 3;
  into[12]! += (z * z * z * nz) / 3;
  into[13]! += (y * y * z * ny) / 2;
  into[14]! += (z * z * x * nz) / 2;
  into[15]! += (x * x * y * nx) / 2;
}
