import earcut, { deviation } from 'earcut';
import { checkTime } from '../runtime/deadline.ts';
import {
  add,
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { BORDER, endOf, partnersOf } from './sides.ts';
import { pointOf } from './triangles.ts';

/** Triangles that close each hole: they face the way of those around it. */
export function fillingOf(vertices: Float64Array, triangles: ArrayLike<number>): number[] {
  return borderLoops(triangles, vertices.length / 3).flatMap((loop) => {
    const points = loop.map((point) => pointOf(vertices, point));
    return triangulate(points).map((corner) => loop[corner]!);
  });
}

/** The closed borders of holes, each running as the triangles that fill it have to. */
function borderLoops(triangles: ArrayLike<number>, pointCount: number): number[][] {
  const neighbours = new Map<number, number[]>();
  const directions = new Set<number>();
  for (const [side, partner] of partnersOf(triangles).entries()) {
    if (partner !== BORDER) continue;
    const [from, to] = [triangles[side]!, endOf(triangles, side)];
    directions.add(from * pointCount + to);
    neighbours.getOrInsertComputed(from, () => []).push(to);
    neighbours.getOrInsertComputed(to, () => []).push(from);
  }
  const loops: number[][] = [];
  for (const [start, ways] of neighbours) {
    while (ways.length > 0) {
      const path = [start];
      for (let next = step(neighbours, start); next !== undefined; next = step(neighbours, next)) {
        const at = path.indexOf(next);
        // Holes that touch in a point are holes of their own.
        if (at >= 0) loops.push(path.splice(at));
        path.push(next);
      }
    }
  }
  return loops
    .filter((loop) => loop.length > 2)
    .map((loop) => {
      const along = loop.filter((point, at) =>
        directions.has(point * pointCount + loop[(at + 1) % loop.length]!),
      );
      return 2 * along.length > loop.length ? loop.toReversed() : loop;
    });
}

/** Leaves a point by one of its border's sides, which is then used up. */
function step(neighbours: Map<number, number[]>, from: number): number | undefined {
  const to = neighbours.get(from)!.pop();
  if (to === undefined) return undefined;
  const back = neighbours.get(to)!;
  back.splice(back.lastIndexOf(from), 1);
  return to;
}

/** The work of the exact way grows with the third power. */
const MAX_EXACT = 150;

/** Three corners' numbers for each triangle of a polygon that needn't be flat, all running as it does. */
function triangulate(points: readonly Vector[]): number[] {
  if (points.length <= MAX_EXACT) return leastArea(points);
  const flat = flatFilling(points);
  if (flat) return flat;
  // The polygon is cut across where it is narrowest, as long as both parts are worth it.
  const count = points.length;
  const least = Math.floor(count / 3);
  let [from, to, shortest] = [0, least, Infinity];
  for (let a = 0; a < count; a += 1) {
    for (let b = a + least; b < Math.min(count, a + count - least + 1); b += 1) {
      const apart = distance(points[a]!, points[b]!);
      if (apart < shortest) [from, to, shortest] = [a, b, apart];
    }
    checkTime();
  }
  const numbers = [...points.keys()];
  return [
    numbers.slice(from, to + 1),
    [...numbers.slice(to), ...numbers.slice(0, from + 1)],
  ].flatMap((part) => triangulate(part.map((at) => points[at]!)).map((corner) => part[corner]!));
}

/** The triangles with the least area together: those of a flat polygon lie beside each other. */
function leastArea(points: readonly Vector[]): number[] {
  const count = points.length;
  const size = Math.max(...points.map((point) => distance(point, points[0]!)));
  const costs = new Float64Array(count * count);
  const middles = new Uint32Array(count * count);
  for (let span = 2; span < count; span += 1) {
    for (let from = 0; from + span < count; from += 1) {
      const to = from + span;
      let best = Infinity;
      for (let middle = from + 1; middle < to; middle += 1) {
        const cost =
          costs[from * count + middle]! +
          costs[middle * count + to]! +
          costOf(points[from]!, points[middle]!, points[to]!, size);
        if (cost >= best) continue;
        best = cost;
        middles[from * count + to] = middle;
      }
      costs[from * count + to] = best;
    }
  }
  const triangles: number[] = [];
  const collect = (from: number, to: number): void => {
    if (to - from < 2) return;
    const middle = middles[from * count + to]!;
    triangles.push(from, middle, to);
    collect(from, middle);
    collect(middle, to);
  };
  collect(0, count - 1);
  return triangles;
}

function costOf(a: Vector, b: Vector, c: Vector, size: number): number {
  const area = norm(cross(subtract(b, a), subtract(c, a))) / 2;
  const longest = Math.max(distance(a, b), distance(b, c), distance(c, a));
  // Points on one line need a triangle with a corner elsewhere.
  if (area <= 1e-9 * longest ** 2) return 10 * size ** 2;
  return area + 1e-6 * longest ** 2; // of equal ones the more compact
}

/** The triangles of a flat polygon, or null where it isn't flat, or crosses itself. */
function flatFilling(points: readonly Vector[]): number[] | null {
  let normal: Vector = [0, 0, 0];
  const [origin] = points as [Vector, ...Vector[]];
  for (const [at, point] of points.entries()) {
    const next = points[(at + 1) % points.length]!;
    normal = add(normal, cross(subtract(point, origin), subtract(next, origin)));
  }
  const up = unit(normal);
  const x = perpendicular(up);
  const y = cross(up, x);
  const offsets = points.map((point) => subtract(point, origin));
  const size = Math.max(...offsets.map(norm));
  if (offsets.some((offset) => Math.abs(dot(offset, up)) > 1e-3 * size)) return null;
  // Points on a straight border would be left out, so none lies on it quite exactly.
  const flat = offsets.flatMap((offset, at) => [
    dot(offset, x) + 1e-9 * size * Math.sin(at * 12.9898),
    dot(offset, y) + 1e-9 * size * Math.cos(at * 78.233),
  ]);
  const found = earcut(flat);
  if (found.length !== 3 * (points.length - 2) || deviation(flat, [], 2, found) > 1e-6) {
    return null;
  }
  const [a, b, c] = found.slice(0, 3).map((corner) => offsets[corner]!) as [Vector, Vector, Vector];
  const isTurned = dot(cross(subtract(b, a), subtract(c, a)), up) < 0;
  return isTurned ? found.toReversed() : found;
}
