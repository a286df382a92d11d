import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import type { FaceData } from '../bodies/data.ts';
import { faceOf } from '../bodies/items.ts';
import { patchOf } from '../bodies/patch.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { BrepId, KernelFace } from '../records.ts';
import type { BsplineCurve } from '../curves/data.ts';
import { derivativesOn } from '../curves/evaluate.ts';
import { interpolate } from '../curves/interpolate.ts';
import type { Kernel } from '../objects.ts';
import { noResult } from '../runtime/failures.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { OffsetSurface, Surface } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { fitSurface } from '../surfaces/fit.ts';
import { periodsOf } from '../surfaces/periods.ts';
import {
  directionAt,
  type Meeting,
  meetingInPlane,
  traceMeeting,
} from '../surfaces/trace-meeting.ts';
import { combine, distance, dot, subtract, unit, type Vector } from '../vectors.ts';
import { knotsFor } from './skin-surfaces.ts';

/** The round between two faces: what a ball covers that rolls along both. */
export interface SheetFilletCalls {
  /**
   * A new sheet of the round between two faces, as a ball leaves it that rolls along both. Each side is 1 for the one
   * that the face looks to, and −1 for the other.
   */
  surface_fillet(
    a: KernelFace,
    b: KernelFace,
    radius: number,
    sideA: number,
    sideB: number,
  ): BrepId;
}

export function sheetFilletCalls(kernel: Kernel): SheetFilletCalls {
  const { oc, bodies } = kernel;
  return {
    surface_fillet(a, b, radius, sideA, sideB) {
      const faces = [faceOf(kernel, a), faceOf(kernel, b)] as const;
      return bodies.add(sheetFillet(oc, faces, radius, [sideA, sideB]));
    },
  };
}

const TOLERANCE = 1e-7;

function sheetFillet(
  oc: OpenCascadeInstance,
  faces: readonly [FaceData, FaceData],
  radius: number,
  sides: readonly [number, number],
): Body {
  const way = rollBall(faces, radius, sides);
  const [a, b] = faces.map(({ surface }) => surface) as [Surface, Surface];
  const surface = fitSurface(
    (along, across) => {
      const { point, a: onA, b: onB } = way.at(along);
      const [from, to] = [pointOnSurface(a, ...onA), pointOnSurface(b, ...onB)];
      return onArc(point, subtract(from, point), subtract(to, point), across);
    },
    breaksOnWay(way.at, a, b, way.steps),
    [0, 1],
    TOLERANCE,
  );
  if (!surface) throw noResult('the round is not smooth');
  return patchOf(oc, surface, surface.u, surface.v);
}

/** The way of a ball that touches both faces, from border to border or around. */
function rollBall(
  faces: readonly [FaceData, FaceData],
  radius: number,
  sides: readonly [number, number],
): { readonly at: Way; readonly steps: number } {
  // The ball's centre lies on both faces when they are moved by its radius.
  const [a, b] = faces.map(({ surface, natural }, at) => {
    const by = radius * sides[at]! * (natural ? 1 : -1);
    return { kind: 'offset', basis: surface, distance: by, u: surface.u, v: surface.v };
  }) as [OffsetSurface, OffsetSurface];
  const isInside = (place: Meeting) =>
    regionOf(faces[0]).classify(...place.a) !== 'outside' &&
    regionOf(faces[1]).classify(...place.b) !== 'outside';
  const traceFrom = (start: Meeting) => traceMeeting(a, b, start, radius, isInside);
  const first = traceFrom(findStart(faces, a, b, isInside));
  if (first.places.length < 2) throw noResult('the ball touches both faces in one place alone');
  // Sewing needs the round's ends where the edges of a closed face begin.
  const seam =
    first.closed && seamOnWay(faces, pathThrough(a, b, first.places), first.places.length);
  const { places } = seam ? traceFrom(seam) : first;
  // Places that lie evenly make the way's parameter smooth, so that few spans suffice.
  const rough = pathThrough(a, b, places);
  const steps = 4 * places.length;
  const even = Array.from({ length: steps + 1 }, (_, at) => rough(at / steps));
  return { at: pathThrough(a, b, even), steps };
}

/** How far a ball has come, from 0 to 1, and where it is then. */
type Way = (share: number) => Meeting;

/** The parameters of a place on the ball's way: each belongs to one of the two faces, and is its u or its v. */
const PARAMETERS = [
  ['a', 0, 'u'],
  ['a', 1, 'v'],
  ['b', 0, 'u'],
  ['b', 1, 'v'],
] as const;

/** Where the way crosses the seam of a closed face. */
function seamOnWay(
  faces: readonly [FaceData, FaceData],
  way: Way,
  steps: number,
): Meeting | undefined {
  for (const [side, at, axis] of PARAMETERS) {
    const { surface, loops } = faces[side === 'a' ? 0 : 1];
    const period = periodsOf(surface)[at];
    if (!period) continue;
    const [low] = uvBoxOf({ loops })[axis];
    const crossings = [-1, 0, 1].flatMap((turn) =>
      crossingsOnWay(way, steps, (place) => place[side][at]!, low + turn * period),
    );
    if (crossings.length > 0) return way(crossings[0]!);
  }
  return undefined;
}

/** The ends of the way, and where the ball passes knots of the surfaces: its path may bend suddenly there. */
function breaksOnWay(way: Way, a: Surface, b: Surface, steps: number): number[] {
  const places = Array.from({ length: steps + 1 }, (_, at) => way(at / steps));
  const inner = PARAMETERS.flatMap(([side, at, axis]) => {
    const values = places.map((place) => place[side][at]!);
    const range = [Math.min(...values), Math.max(...values)] as const;
    const knots = surfaceBreaks(side === 'a' ? a : b, axis, range).slice(1, -1);
    return knots.flatMap((knot) => crossingsOnWay(way, steps, (place) => place[side][at]!, knot));
  }).filter((share) => share > 1e-6 && share < 1 - 1e-6);
  return [0, ...inner.toSorted((x, y) => x - y), 1].filter(
    (share, at, all) => at === 0 || share - all[at - 1]! > 1e-6,
  );
}

/** How far along the way one of its parameters passes a value. */
function crossingsOnWay(
  way: Way,
  steps: number,
  valueOf: (place: Meeting) => number,
  wanted: number,
): number[] {
  const isBelowAt = (share: number) => valueOf(way(share)) < wanted;
  return Array.from({ length: steps }, (_, step) => step).flatMap((step) => {
    let [low, high] = [step / steps, (step + 1) / steps];
    const isBelow = isBelowAt(low);
    if (isBelow === isBelowAt(high)) return [];
    for (let round = 0; round < 45; round += 1) {
      const middle = (low + high) / 2;
      if (isBelowAt(middle) === isBelow) low = middle;
      else high = middle;
    }
    return [high];
  });
}

/** A point of the arc between the ends of two vectors of one length, at a share of its angle. */
function onArc(centre: Vector, from: Vector, to: Vector, share: number): Vector {
  const [a, b] = [unit(from), unit(to)];
  const angle = Math.acos(Math.min(1, Math.max(-1, dot(a, b))));
  const sin = Math.sin(angle);
  if (!(sin > 1e-9))
    throw noResult('the faces run along each other there, or away from each other');
  return combine(
    centre,
    Math.sin((1 - share) * angle) / sin,
    from,
    Math.sin(share * angle) / sin,
    to,
  );
}

const GRID = 24; // places along u and v of a face from which the search begins

/** A place where the ball touches both faces. */
function findStart(
  faces: readonly [FaceData, FaceData],
  a: Surface,
  b: OffsetSurface,
  isInside: (place: Meeting) => boolean,
): Meeting {
  const region = regionOf(faces[0]);
  const { u, v } = region.box;
  const placesIn = ([from, to]: readonly [number, number]) =>
    Array.from({ length: GRID }, (_, at) => from + ((to - from) * (at + 0.5)) / GRID);
  const other = { ...b.basis, ...regionOf(faces[1]).box } as Surface;
  const candidates = placesIn(u).flatMap((atU) =>
    placesIn(v).flatMap((atV) => {
      if (region.classify(atU, atV) === 'outside') return [];
      const centre = pointOnSurface(a, atU, atV);
      const foot = closestOnSurface(other, centre);
      const wanted = pointOnSurface(b, foot.u, foot.v);
      return [
        { a: [atU, atV], b: [foot.u, foot.v], centre, miss: distance(wanted, centre) },
      ] as const;
    }),
  );
  for (const { a: onA, b: onB, centre } of candidates
    .toSorted((x, y) => x.miss - y.miss)
    .slice(0, 40)) {
    const near = { point: centre, a: onA, b: onB };
    const across = directionAt(a, b, near);
    if (dot(across, across) === 0) continue;
    const found = meetingInPlane(a, b, near, centre, across);
    if (found && isInside(found)) return found;
  }
  throw noResult('a ball of that radius touches both faces nowhere, on the sides asked for');
}

/** The ball's way through places on it: its centre at any share of the way, with where it touches the faces. */
function pathThrough(a: Surface, b: Surface, places: readonly Meeting[]): Way {
  const steps = places.slice(1).map(({ point }, at) => distance(point, places[at]!.point));
  const length = steps.reduce((sum, step) => sum + step, 0);
  let sum = 0;
  const at = [0, ...steps.map((step) => (sum += step) / length)];
  at[at.length - 1] = 1;
  const degree = Math.min(5, places.length - 1);
  const knots = knotsFor(degree, at);
  const values = places.map(({ point, a: onA, b: onB }) => [...point, ...onA, ...onB]);
  const poles = interpolate(degree, knots, at, values);
  const splineOf = (first: number): BsplineCurve => ({
    kind: 'bspline',
    degree,
    knots,
    poles: poles.map((pole) => [pole[first]!, pole[first + 1]!, pole[first + 2] ?? 0]),
    weights: null,
    periodic: false,
    from: 0,
    to: 1,
  });
  const [centres, onA, onB] = [splineOf(0), splineOf(3), splineOf(5)];
  return (share) => {
    const [centre, direction] = derivativesOn(centres, share, 1) as [Vector, Vector];
    const uvOn = (curve: BsplineCurve) => {
      const [[u, v]] = derivativesOn(curve, share, 0) as [Vector];
      return [u, v] as const;
    };
    const near = { a: uvOn(onA), b: uvOn(onB) };
    const found = meetingInPlane(a, b, near, centre, unit(direction));
    if (!found) throw noResult('the ball loses the faces on its way');
    return found;
  };
}
