import { pointOn } from '../curves/evaluate.ts';
import { breaksBetween } from '../curves/breaks.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { Surface } from '../surfaces/data.ts';
import { periodsOf } from '../surfaces/periods.ts';
import type { Vector } from '../vectors.ts';
import type { BodyRecord, FaceData } from './record.ts';
import { curveBetween, surfaceOf } from './record-geometry.ts';

const STEPS = 8; // between two knots: enough for the sign, and for a circle's area within a few per cent

export interface LoopAreas {
  /** Negative where the loop runs clockwise in u and v. Null where it doesn't close there, or nothing can be told. */
  readonly areas: readonly (number | null)[];
  /** How far the loops reach along u or v. */
  readonly span: number;
}

/** What the loops of each face enclose as the record tells them, before anything is put right. */
export function loopAreas(record: BodyRecord): readonly LoopAreas[] {
  return record.faces.map((face) => {
    const surface = surfaceOf(record.surfaces[face.surface]!);
    const loops = face.loops.map((loop) =>
      hasSeam(loop) && !isRoundWithoutPoles(surface) ? null : placesAlong(loop, record, surface),
    );
    const coordinates = (axis: 0 | 1) =>
      loops.flatMap((places) => places?.map((at) => at[axis]!) ?? []);
    const spans = ([0, 1] as const).map((axis) => {
      const all = coordinates(axis);
      return (
        all.reduce((high, value) => Math.max(high, value), -Infinity) -
        all.reduce((low, value) => Math.min(low, value), Infinity)
      );
    });
    const span = Math.max(0, ...spans);
    const areas = loops.map((places, at) => {
      const around =
        surface.kind === 'torus' ? areaAroundHoles(face.loops[at]!, record, surface) : null;
      return around ?? (places && areaOf(places));
    });
    return { areas, span };
  });
}

/** The two sides of a seam are told apart by where the loop comes from, which is lost at a pole. */
const isRoundWithoutPoles = ({ kind }: Surface): boolean =>
  kind === 'cylinder' || kind === 'cone' || kind === 'torus';

const hasSeam = (loop: FaceData['loops'][number]): boolean =>
  'edges' in loop && new Set(loop.edges.map(([edge]) => edge)).size < loop.edges.length;

/**
 * What a loop with seams leaves of a ring, whose holes it leads to; null where it has none. Files tell seams in any order,
 * so that the way along them encloses the holes as well as the rest.
 */
function areaAroundHoles(
  loop: FaceData['loops'][number],
  record: BodyRecord,
  surface: Surface,
): number | null {
  if (!('edges' in loop) || !hasSeam(loop)) return null;
  const counts = new Map<number, number>();
  for (const [edge] of loop.edges) counts.set(edge, (counts.get(edge) ?? 0) + 1);
  let [area, start] = [0, -1];
  let rim: (typeof loop.edges)[number][] = [];
  for (const use of loop.edges.filter(([edge]) => counts.get(edge) === 1)) {
    const { v0, v1 } = record.edges[use[0]]!;
    const [from, to] = use[1] ? [v0, v1] : [v1, v0];
    if (rim.length === 0) start = from;
    rim.push(use);
    if (to !== start) continue;
    const places = placesAlong({ ...loop, edges: rim }, record, surface);
    if (!places) return null; // it leads around the ring
    area += areaOf(places);
    rim = [];
  }
  return rim.length > 0 || area === 0 ? null : area - Math.sign(area) * (2 * Math.PI) ** 2;
}

type Place = readonly [u: number, v: number];

function placesAlong(
  loop: FaceData['loops'][number],
  record: BodyRecord,
  surface: Surface,
): Place[] | null {
  if (!('edges' in loop) || loop.edges.length === 0) return null;
  const points = loop.edges.flatMap(([edge, forward]) => pointsAlong(record, edge, forward));
  const periods = periodsOf(surface);
  const places: Place[] = [];
  for (const point of [...points, points[0]!]) {
    const { u, v } = closestOnSurface(surface, point);
    const last = places.at(-1);
    places.push(last ? [nearest(u, last[0], periods[0]), nearest(v, last[1], periods[1])] : [u, v]);
  }
  const [first, last] = [places[0]!, places.pop()!];
  const isClosed = periods.every(
    (period, axis) => !period || Math.abs(last[axis]! - first[axis]!) < period / 2,
  );
  return isClosed ? places : null;
}

/** The value that is nearest to the one before it, on a surface that comes back to where it was. */
const nearest = (value: number, before: number, period: number | null): number =>
  period ? value + period * Math.round((before - value) / period) : value;

function pointsAlong(record: BodyRecord, edge: number, forward: boolean): Vector[] {
  const { curve: index, v0, v1, same_sense } = record.edges[edge]!;
  const [start, end] = same_sense ? [v0, v1] : [v1, v0];
  const curve = curveBetween(record.curves[index]!, record.vertices[start]!, record.vertices[end]!);
  const breaks =
    curve.kind === 'line' ? [curve.from, curve.to] : breaksBetween(curve, curve.from, curve.to);
  const parameters = breaks.slice(1).flatMap((to, at) => {
    const from = breaks[at]!;
    return Array.from({ length: STEPS }, (_, step) => from + ((to - from) * step) / STEPS);
  });
  const points = [...parameters, curve.to].map((t) => pointOn(curve, t));
  // The end is where the next edge starts.
  return (forward === same_sense ? points : points.toReversed()).slice(0, -1);
}

const areaOf = (places: readonly Place[]): number =>
  places.reduce((sum, [u, v], at) => {
    const [nextU, nextV] = places[(at + 1) % places.length]!;
    return sum + (u * nextV - nextU * v) / 2;
  }, 0);
