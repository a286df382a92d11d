import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { breaksBetween } from '../curves/breaks.ts';
import { checkTime } from '../runtime/deadline.ts';
import { gaussRule, integrate, type Integral } from '../quadrature.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { Curve } from '../curves/data.ts';
import type { Surface } from '../surfaces/data.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { periodsOf } from '../surfaces/periods.ts';
import type { Vector } from '../vectors.ts';
import type { CoEdge, FaceData } from './data.ts';
import { integratePatch, PATCH_RULES, patchOf, type PlaceIntegrand } from './patch-integral.ts';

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

/**
 * By the theorem of Green: along the rim, what lies between it and a line of constant v. The inner integral has a fixed
 * rule where it is exact, and adapts itself elsewhere, as the outer one does. Positions count from `origin`.
 */
export function integrateFace(
  face: FaceData,
  origin: Vector,
  isAccurate: (errors: Float64Array) => boolean,
): FaceIntegral {
  const { surface, loops } = face;
  const patch = patchOf(face);
  if (patch) {
    const place: PlaceIntegrand = (u, v, factor, into) =>
      addIntegrand(surface, u, v, origin, factor, into);
    for (const rules of PATCH_RULES) {
      const found = integratePatch(surface, patch, place, QUANTITIES, rules);
      if (isAccurate(found.errors)) return { ...found, isComplete: true };
    }
  }
  let left = MAX_STRETCHES;
  const isFineEnough = (found: Float64Array): boolean => {
    left -= 1;
    if (left % 4096 === 0) checkTime();
    return left < 0 || isAccurate(found);
  };
  const sums = new Float64Array(QUANTITIES);
  const errors = new Float64Array(QUANTITIES);
  const stripErrors = new Float64Array(QUANTITIES);
  const along = stripIntegral(surface, baseOf(loops.flat()), origin, isFineEnough, stripErrors);
  for (const loop of loops) {
    for (const { uv, forward } of loop) {
      if (uv.kind === 'line' && Math.abs(uv.direction[0]) < 1e-15) continue; // u stays: nothing to sweep over
      const breaks = stretchesOf(uv);
      const integrand = (t: number, into: Float64Array) => {
        const [place, speed] = derivativesOn(uv, t, 1) as [Vector, Vector];
        along(place[0], place[1], forward ? -speed[0] : speed[0], into);
      };
      for (const [i, end] of breaks.slice(1).entries()) {
        const start = breaks[i]!;
        stripErrors.fill(0);
        const piece = integrate(integrand, QUANTITIES, [start, end], isFineEnough, 12);
        for (let k = 0; k < QUANTITIES; k += 1) {
          sums[k]! += piece.sums[k]!;
          errors[k]! += piece.errors[k]! + stripErrors[k]! * (end - start);
        }
      }
    }
  }
  return { sums, errors, isComplete: left >= 0 && seamCrossing(face) === undefined };
}

/** The rule gives a quarter turn of an arc, or around a round surface, to the last digit, but a whole one only roughly. */
function stretchesOf(uv: Curve): number[] {
  const turn = turnOf(uv);
  if (turn === null) return breaksBetween(uv, uv.from, uv.to);
  const quarters = Math.ceil(turn / (Math.PI / 2) - 1e-9);
  const count = quarters > MAX_QUARTERS ? 1 : Math.max(1, quarters);
  const step = (uv.to - uv.from) / count;
  return [...Array.from({ length: count }, (_, i) => uv.from + i * step), uv.to];
}

const MAX_QUARTERS = 8; // what is longer is a length, not an angle

/** How far an arc turns, or a straight line leads around a surface whose u is an angle; null for other curves. */
function turnOf(uv: Curve): number | null {
  if (uv.kind === 'line') return Math.abs(uv.direction[0]) * (uv.to - uv.from);
  if (uv.kind === 'circle' || uv.kind === 'ellipse') return uv.to - uv.from;
  const isStraight = uv.kind === 'bspline' && uv.poles.length === 2;
  return isStraight ? Math.abs(uv.poles[1]![0] - uv.poles[0]![0]) : null;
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

/**
 * Adds the integral from the base to v, along a line of constant u, times a factor. `worst` is told how far that may be
 * off.
 */
type StripIntegral = (u: number, v: number, factor: number, into: Float64Array) => void;

function stripIntegral(
  surface: Surface,
  base: number,
  origin: Vector,
  isFineEnough: (errors: Float64Array) => boolean,
  worst: Float64Array,
): StripIntegral {
  const places = exactPlaces(surface);
  if (places > 0) {
    const rule = gaussRule(places);
    return (u, v, factor, into) => {
      // Angles are smooth enough for the rule over a quarter turn.
      const parts = isAngular(surface) ? Math.ceil(Math.abs(v - base) / (Math.PI / 2)) : 1;
      const step = (v - base) / Math.max(parts, 1);
      for (let part = 0; part < parts; part += 1) {
        for (let i = 0; i < places; i += 1) {
          const at = base + step * (part + rule.places[i]!);
          addIntegrand(surface, u, at, origin, factor * step * rule.weights[i]!, into);
        }
      }
    };
  }
  return (u, v, factor, into) => {
    const integrand = (at: number, values: Float64Array) =>
      addIntegrand(surface, u, at, origin, factor, values);
    const breaks = surfaceBreaks(surface, 'v', v > base ? [base, v] : [v, base]);
    for (const [i, end] of breaks.slice(1).entries()) {
      const strip = integrate(integrand, QUANTITIES, [breaks[i]!, end], isFineEnough, 8);
      for (let k = 0; k < QUANTITIES; k += 1) {
        into[k]! += v > base ? strip.sums[k]! : -strip.sums[k]!;
        if (strip.errors[k]! > worst[k]!) worst[k] = strip.errors[k]!;
      }
    }
  };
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
