import { add, cross, distance, dot, norm, scaled, subtract, type Vector } from '../vectors.ts';
import { closestOnSurface } from './closest.ts';
import type { Cone, Cylinder, Range, Sphere, Surface } from './data.ts';
import { evaluateSurface, pointOnSurface } from './evaluate.ts';
import { patchesOf } from './patches.ts';
import { crossingsOfRing } from './ring-crossings.ts';

/** A straight line without ends. */
export interface Line {
  readonly origin: Vector;
  /** A unit vector. */
  readonly direction: Vector;
}

export interface Crossing {
  /** How far along the line the crossing lies from the line's origin. */
  readonly t: number;
  readonly u: number;
  readonly v: number;
}

export const pointAlong = ({ origin, direction }: Line, t: number): Vector =>
  add(origin, scaled(direction, t));

/** Where a line meets the stretch of a surface within the ranges, in no order. Lines that run along it don't count. */
export function lineCrossings(surface: Surface, line: Line, u: Range, v: Range): Crossing[] {
  switch (surface.kind) {
    case 'plane': {
      const { origin, x, y } = surface.frame;
      const normal = cross(x, y);
      const climb = dot(line.direction, normal);
      if (Math.abs(climb) < PARALLEL) return [];
      const t = dot(subtract(origin, line.origin), normal) / climb;
      const away = subtract(pointAlong(line, t), origin);
      return [{ t, u: dot(away, x), v: dot(away, y) }];
    }
    case 'cylinder':
    case 'cone':
    case 'sphere':
      return placedOn(surface, line, rootsOfRound(surface, line));
    case 'torus':
      return surface.major > surface.minor
        ? placedOn(surface, line, crossingsOfRing(surface, line))
        : searchCrossings(surface, line, u, v);
    default:
      return searchCrossings(surface, line, u, v);
  }
}

const placedOn = (surface: Surface, line: Line, roots: readonly number[]): Crossing[] =>
  roots.flatMap((t) => {
    const place = closestOnSurface(surface, pointAlong(line, t));
    // A cone goes on beyond its tip, where its face doesn't.
    return place.distance > 1e-6 * (1 + norm(place.point)) ? [] : [{ t, u: place.u, v: place.v }];
  });

const PARALLEL = 1e-12;

function rootsOfRound(surface: Cylinder | Cone | Sphere, line: Line): number[] {
  const { origin, z } = surface.frame;
  // Distances count from the place nearest to the surface's middle, so that a start far away costs no digits.
  const shift = dot(subtract(origin, line.origin), line.direction);
  const from = subtract(pointAlong(line, shift), origin);
  const along = line.direction;
  let [a, b, c] = [dot(along, along), dot(from, along), dot(from, from)];
  if (surface.kind === 'sphere') {
    c -= surface.radius ** 2;
  } else {
    const [climb, height] = [dot(along, z), dot(from, z)];
    // The radius grows by `slope` for each step along the axis.
    const slope = surface.kind === 'cone' ? Math.tan(surface.halfAngle) : 0;
    const radius = surface.radius + slope * height;
    a -= climb ** 2 * (1 + slope ** 2);
    b -= climb * (height + slope * radius);
    c -= height ** 2 + radius ** 2;
  }
  return quadraticRoots(a, b, c).map((t) => t + shift);
}

/** The roots of a·t² + 2·b·t + c. A line that only touches has one root, also where rounding leaves it just beside. */
function quadraticRoots(a: number, b: number, c: number): number[] {
  if (Math.abs(a) < PARALLEL) return Math.abs(b) < PARALLEL ? [] : [-c / (2 * b)];
  const square = b * b - a * c;
  if (square < -1e-14 * (b * b + Math.abs(a * c))) return [];
  const root = Math.sqrt(Math.max(square, 0));
  if (root === 0) return [-b / a];
  const far = b > 0 ? -b - root : -b + root;
  return [far / a, c / far];
}

/** Searches by Newton's steps from each patch that the line comes near. */
function searchCrossings(surface: Surface, line: Line, u: Range, v: Range): Crossing[] {
  const found: Crossing[] = [];
  for (const patch of patchesOf(surface, u, v)) {
    const away = subtract(patch.middle, line.origin);
    const t = dot(away, line.direction);
    if (dot(away, away) - t * t > patch.radius ** 2) continue;
    const crossing = refineCrossing(surface, line, { t, u: patch.u, v: patch.v }, u, v);
    if (!crossing || !isWithin(crossing.u, u) || !isWithin(crossing.v, v)) continue;
    const isNew = found.every((other) => Math.abs(other.t - crossing.t) > 1e-9 * (1 + Math.abs(t)));
    if (isNew) found.push(crossing);
  }
  return found;
}

const isWithin = (at: number, [from, to]: Range) => {
  const margin = 1e-9 * Math.max(1, to - from);
  return at >= from - margin && at <= to + margin;
};

function refineCrossing(
  surface: Surface,
  line: Line,
  start: Crossing,
  rangeU: Range,
  rangeV: Range,
): Crossing | undefined {
  let { t, u, v } = start;
  const along = scaled(line.direction, -1);
  for (let round = 0; round < 40; round += 1) {
    const at = evaluateSurface(surface, u, v, 1);
    const gap = subtract(pointAlong(line, t), at.point);
    if (norm(gap) <= 1e-13 * (1 + norm(at.point))) return { t, u, v };
    const volume = dot(cross(at.u, at.v), along);
    if (Math.abs(volume) <= 1e-14 * norm(at.u) * norm(at.v)) return undefined;
    u = heldNear(rangeU, u + dot(cross(at.v, along), gap) / volume);
    v = heldNear(rangeV, v + dot(cross(along, at.u), gap) / volume);
    t += dot(cross(at.u, at.v), gap) / volume;
  }
  const gap = distance(pointAlong(line, t), pointOnSurface(surface, u, v));
  return gap <= 1e-9 * (1 + Math.abs(t)) ? { t, u, v } : undefined;
}

/** A step may leave the range a little on its way to a place within. */
function heldNear([from, to]: Range, at: number): number {
  const margin = (to - from) / 8;
  return Math.min(Math.max(at, from - margin), to + margin);
}
