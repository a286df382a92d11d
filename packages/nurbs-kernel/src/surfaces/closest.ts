/*
 * Finds the point of a surface nearest to a given point. Surfaces with a `frame` are solved by
 * formula; for the others, samples give starting places that damped Newton steps refine. All
 * candidates are then held within the surface's ranges and measured, and the least distance wins.
 * Grids of samples are kept for each surface object, so a surface must not change once it has been
 * searched.
 */
import { samplesOf } from '../curves/closest.ts';
import { wrapInto } from '../curves/evaluate.ts';
import { cross, distance, dot, norm, subtract, type Vector } from '../vectors.ts';
import { surfaceBreaks } from './breaks.ts';
import type { Range, Surface } from './data.ts';
import { evaluateSurface, pointOnSurface } from './evaluate.ts';
import { isOnFarSide } from './far-side.ts';

export interface PointOfSurface {
  readonly point: Vector;
  readonly u: number;
  readonly v: number;
  readonly distance: number;
}

/** The nearest point within the surface's ranges. Angles come within the first turn from where the range begins. */
export function closestOnSurface(surface: Surface, point: Vector): PointOfSurface {
  const places =
    'frame' in surface ? [projectByFormula(surface, point)] : searchPlaces(surface, point);
  let best: PointOfSurface | undefined;
  for (const [u, v] of places) {
    const found = measured(surface, clampTo(surface.u, u), clampTo(surface.v, v), point);
    if (!best || found.distance < best.distance) best = found;
  }
  // The formula gives one place, and a search gives at least one, as the least sample is never
  // above its neighbours.
  return best!;
}

/** The least distance near a place, by Newton's steps that are held within the surface's ranges. */
export function refineOnSurface(
  surface: Surface,
  point: Vector,
  startU: number,
  startV: number,
): PointOfSurface {
  // The start is taken as it is and only the steps are clamped, so callers must give a place
  // within the ranges.
  let [u, v] = [startU, startV];
  let best = measured(surface, u, v, point);
  let damping = 0;
  for (let round = 0; round < 60; round += 1) {
    const at = evaluateSurface(surface, u, v, 2);
    const away = subtract(at.point, point);
    // Half the derivatives of the squared distance: both are 0 where the line to the point is
    // perpendicular to the surface.
    const slopeU = dot(away, at.u);
    const slopeV = dot(away, at.v);
    const sizes = [dot(at.u, at.u), dot(at.v, at.v)] as const;
    // A direction that leads out of the range counts no more.
    const stuckU = isAtEnd(surface.u, u, slopeU);
    const stuckV = isAtEnd(surface.v, v, slopeV);
    let a = sizes[0] + dot(away, at.uu);
    // Without the mixed term a free direction steps on its own: with u stuck, `stepV` comes to
    // -slopeV / c.
    let b = stuckU || stuckV ? 0 : dot(at.u, at.v) + dot(away, at.uv);
    let c = sizes[1] + dot(away, at.vv);
    const leadsDown =
      (stuckU || a > 0) &&
      (stuckV || c > 0) &&
      (stuckU || stuckV || a * c - b * b > 1e-12 * sizes[0] * sizes[1]);
    if (!leadsDown) {
      // The surface is bent towards the point more than its distance allows: what is left without the bends still leads
      // down.
      [a, b, c] = [sizes[0], b && dot(at.u, at.v), sizes[1]];
    }
    // Damping is scaled by each tangent's squared length, so it acts alike on angles and lengths.
    // The tiny addend keeps the determinant from 0 where one tangent vanishes.
    a += damping * sizes[0] + 1e-300;
    c += damping * sizes[1] + 1e-300;
    const determinant = a * c - b * b;
    const stepU = stuckU ? 0 : (b * slopeV - c * slopeU) / determinant;
    const stepV = stuckV ? 0 : (b * slopeU - a * slopeV) / determinant;
    const next = measured(
      surface,
      clampTo(surface.u, u + stepU),
      clampTo(surface.v, v + stepV),
      point,
    );
    const moved =
      Math.abs(next.u - u) * Math.sqrt(sizes[0]) + Math.abs(next.v - v) * Math.sqrt(sizes[1]);
    // Ties are accepted because close to the minimum the distance changes by less than rounding
    // while u and v still improve.
    if (next.distance <= best.distance) {
      best = next;
      [u, v] = [next.u, next.v];
      damping /= 10;
      if (damping < 1e-6) damping = 0;
    } else {
      // A step that made it worse is dropped and tried again from the same place, shortened by
      // damping of 0.001, then 0.01 and so on.
      damping = damping ? damping * 10 : 1e-3;
    }
    // `moved` is a length in space, compared with the rounding of the coordinates. The negation
    // also ends the loop on NaN, with `best` untouched.
    if (!(moved > 1e-15 * (1 + norm(at.point)))) break;
  }
  return best;
}

function measured(surface: Surface, u: number, v: number, point: Vector): PointOfSurface {
  const found = pointOnSurface(surface, u, v);
  return { point: found, u, v, distance: distance(found, point) };
}

const clampTo = ([from, to]: Range, at: number) => Math.min(Math.max(at, from), to);

/**
 * The distance falls against the slope: on [0, 5] at 0, a slope of 2 leads out of the range, one
 * of -2 leads into it.
 */
const isAtEnd = ([from, to]: Range, at: number, slope: number) =>
  (at <= from && slope > 0) || (at >= to && slope < 0);

const turnFrom = ([from]: Range, angle: number): number =>
  wrapInto(
    angle,
    Number.isFinite(from) ? from : 0,
    (Number.isFinite(from) ? from : 0) + 2 * Math.PI,
  );

function projectByFormula(
  surface: Extract<Surface, { frame: unknown }>,
  point: Vector,
): [u: number, v: number] {
  const { origin, x, y, z } = surface.frame;
  const away = subtract(point, origin);
  const [alongX, alongY, height] = [dot(away, x), dot(away, y), dot(away, z)];
  if (surface.kind === 'plane') return [alongX, alongY];
  // Across the axis the radius counts as negative: `reach` changes sign and u is half a turn from
  // the point's own direction.
  const isAcross = (surface.kind === 'cone' || surface.kind === 'torus') && isOnFarSide(surface);
  const side = isAcross ? -1 : 1;
  const u = turnFrom(surface.u, Math.atan2(side * alongY, side * alongX));
  const reach = side * Math.hypot(alongX, alongY);
  switch (surface.kind) {
    case 'cylinder':
      return [u, height];
    case 'cone': {
      const { radius, halfAngle } = surface;
      const [cos, sin] = [Math.cos(halfAngle), Math.sin(halfAngle)];
      // v runs along the slanted line. With radius 1 and a half angle of 30°, reach 3 at height 0
      // gives v = 1; reach 0 at height -5 gives about -4.8, beyond the tip, and so becomes -2.
      const v = (reach - radius) * sin + height * cos;
      // Beyond the tip the nearest point is the tip itself.
      return [u, side * (radius + v * sin) < 0 ? -radius / sin : v];
    }
    case 'sphere':
      return [u, Math.atan2(height, reach)];
    case 'torus': {
      // The angle around the tube's centre: with `major` 5, reach 7 and height 2 it is π/4.
      const v = Math.atan2(height, reach - surface.major);
      if (!isAcross) return [u, turnFrom(surface.v, v)];
      // Beyond a tip the nearest point is that tip, so the turn begins opposite the middle.
      const middle = (surface.v[0] + surface.v[1]) / 2;
      return [u, wrapInto(v, middle - Math.PI, middle + Math.PI)];
    }
  }
}

/** Places from which the search for nearest points ended. */
function searchPlaces(surface: Surface, point: Vector): [u: number, v: number][] {
  if (surface.kind === 'extrusion') return searchExtrusion(surface, point);
  const { us, vs, points } = gridOf(surface);
  const distances = points.map((sample) => distance(sample, point));
  const found: { place: [number, number]; distance: number }[] = [];
  // Outside the grid counts as infinitely far, so that samples on the border can be least too.
  const at = (i: number, j: number) =>
    i < 0 || j < 0 || i >= us.length || j >= vs.length ? Infinity : distances[i * vs.length + j]!;
  for (let i = 0; i < us.length; i += 1) {
    for (let j = 0; j < vs.length; j += 1) {
      const here = at(i, j);
      const isLeast = NEIGHBOURS.every(([down, right]) => here <= at(i + down, j + right));
      if (isLeast) found.push({ place: [us[i]!, vs[j]!], distance: here });
    }
  }
  // Each start may end in a different local minimum, so several are refined, the nearest samples
  // first.
  return found
    .toSorted((a, b) => a.distance - b.distance)
    .slice(0, MAX_STARTS)
    .map(({ place: [u, v] }) => {
      const nearest = refineOnSurface(surface, point, u, v);
      return [nearest.u, nearest.v];
    });
}

const MAX_STARTS = 6;
const NEIGHBOURS = [-1, 0, 1].flatMap((i) => [-1, 0, 1].map((j) => [i, j] as const));

/** Along the direction the nearest point lies level with the point, so that only the curve is left to search. */
function searchExtrusion(
  surface: Extract<Surface, { kind: 'extrusion' }>,
  point: Vector,
): [u: number, v: number][] {
  const { curve, direction } = surface;
  const heightAt = (sample: Vector) => dot(subtract(point, sample), direction);
  const { places, points } = samplesOf(curve);
  // Distances to the endless line through each sample, which takes a `direction` of length 1; the
  // range of v only comes in with the clamped start below.
  const distances = points.map((sample) => norm(cross(subtract(point, sample), direction)));
  return places.flatMap((u, i) => {
    const isLeast = [i - 1, i + 1].every((j) => distances[i]! <= (distances[j] ?? Infinity));
    if (!isLeast) return [];
    const nearest = refineOnSurface(surface, point, u, clampTo(surface.v, heightAt(points[i]!)));
    return [[nearest.u, nearest.v]];
  });
}

interface Grid {
  readonly us: readonly number[];
  readonly vs: readonly number[];
  readonly points: readonly Vector[];
}

const grids = new WeakMap<Surface, Grid>();

function gridOf(surface: Surface): Grid {
  return grids.getOrInsertComputed(surface, () => {
    const us = placesAlong(surface, 'u');
    const vs = placesAlong(surface, 'v');
    // v runs fastest, as the index `i * vs.length + j` in the search expects.
    return { us, vs, points: us.flatMap((u) => vs.map((v) => pointOnSurface(surface, u, v))) };
  });
}

const MIN_PLACES = 16;

function placesAlong(surface: Surface, axis: 'u' | 'v'): number[] {
  const breaks = surfaceBreaks(surface, axis, surface[axis]);
  // One span gets 16 steps, so 17 places; ten spans get 3 each, so 31. Each span leaves out its
  // end, which the next one begins with, and the last break is added once.
  const perSpan = Math.max(3, Math.ceil(MIN_PLACES / (breaks.length - 1)));
  const places = breaks.slice(1).flatMap((end, i) => {
    const start = breaks[i]!;
    return Array.from({ length: perSpan }, (_, k) => start + ((end - start) * k) / perSpan);
  });
  return [...places, breaks.at(-1)!];
}
