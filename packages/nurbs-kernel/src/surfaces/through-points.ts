import { invalidInput, noResult } from '../runtime/failures.ts';
import {
  combine,
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import type { BsplineSurface } from './data.ts';
import { evaluateSurface } from './evaluate.ts';

import { nearestSpline, type PlacedPoint } from './least-squares.ts';
import { splineThroughPlaces } from './through-grid.ts';

const DEGREE = 3;
const MAX_CONTROLS = 64;

/** The bicubic spline through all points of a grid, of at least four rows and columns. */
export function splineThroughGrid(grid: readonly (readonly Vector[])[]): BsplineSurface {
  const [us, vs] = placesOfGrid(grid);
  return splineThroughPlaces(grid, [DEGREE, DEGREE], [knotsAround(us), knotsAround(vs)], [us, vs]);
}

/** The spline that comes near the points with half as many control points along each side. */
export function splineNearGrid(grid: readonly (readonly Vector[])[]): BsplineSurface {
  const [us, vs] = placesOfGrid(grid);
  const points = grid.flatMap((row, i) =>
    row.map((point, j): PlacedPoint => ({ point, u: us[i]!, v: vs[j]! })),
  );
  const [countU, countV] = [us, vs].map((places) =>
    Math.min(Math.max(Math.ceil(places.length / 2), DEGREE + 1), MAX_CONTROLS),
  );
  return nearestSpline(points, countU!, countV!, 0);
}

/** Places along both sides of a grid, from 0 to 1, as its points lie apart on average. */
function placesOfGrid(grid: readonly (readonly Vector[])[]): [us: number[], vs: number[]] {
  const columns = grid[0]!.map((_, column) => grid.map((row) => row[column]!));
  return [meanPlaces(columns, 'rows'), meanPlaces(grid, 'columns')];
}

function meanPlaces(lines: readonly (readonly Vector[])[], name: string): number[] {
  const lengths = lines.map((line) => line.slice(1).map((point, at) => distance(point, line[at]!)));
  const totals = lengths.map((steps) => steps.reduce((sum, step) => sum + step, 0));
  const places = [0];
  for (const step of lengths[0]!.keys()) {
    const shares = lengths.flatMap(
      (steps, line) => (totals[line]! > 0 ? [steps[step]! / totals[line]!] : []), // a line may be one point, as at a pole
    );
    const mean = shares.reduce((sum, share) => sum + share, 0) / shares.length;
    if (!(mean > 1e-12)) {
      throw invalidInput(`the ${name} ${step + 1} and ${step + 2} of the points are the same`);
    }
    places.push(places.at(-1)! + mean);
  }
  const end = places.at(-1)!;
  return places.map((place) => place / end);
}

/** Knots for a spline with as many poles as there are places, each the mean of the places that its pole looks after. */
function knotsAround(places: readonly number[]): number[] {
  const inner = places.slice(1, -DEGREE).map((_, at) => {
    const near = places.slice(at + 1, at + 1 + DEGREE);
    return near.reduce((sum, place) => sum + place, 0) / DEGREE;
  });
  return [0, 0, 0, 0, ...inner, 1, 1, 1, 1];
}

const ROUNDS = 6; // of moving each point's place to where the surface comes nearest

/**
 * The smooth sheet near scattered points, over the smallest rectangle around them in the plane that they lie along. With
 * counts of 0 it has as many control points as the points can settle.
 */
export function splineNearCloud(
  points: readonly Vector[],
  countU: number,
  countV: number,
  smoothing: number,
): BsplineSurface {
  const own = Math.min(Math.max(Math.ceil(Math.sqrt(points.length) / 2) + 2, 4), 24);
  const counts = [countU || own, countV || own] as const;
  let placed = placesInPlane(points);
  let surface = nearestSpline(placed, ...counts, smoothing);
  for (let round = 0; round < ROUNDS; round += 1) {
    placed = placed.map((place) => nearerPlace(surface, place));
    surface = nearestSpline(placed, ...counts, smoothing);
  }
  return surface;
}

/** One step towards the foot of the point on the surface. */
function nearerPlace(surface: BsplineSurface, { point, u, v }: PlacedPoint): PlacedPoint {
  const at = evaluateSurface(surface, u, v, 1);
  const away = subtract(point, at.point);
  const [a, b, c] = [dot(at.u, at.u), dot(at.u, at.v), dot(at.v, at.v)];
  const determinant = a * c - b * b;
  if (!(determinant > 1e-12 * a * c)) return { point, u, v };
  const [alongU, alongV] = [dot(away, at.u), dot(away, at.v)];
  const clamp = (place: number) => Math.min(Math.max(place, 0), 1);
  return {
    point,
    u: clamp(u + (c * alongU - b * alongV) / determinant),
    v: clamp(v + (a * alongV - b * alongU) / determinant),
  };
}

function placesInPlane(points: readonly Vector[]): PlacedPoint[] {
  const normal = normalOfPoints(points);
  const x = perpendicular(normal);
  const y = cross(normal, x);
  const flat = points.map((point): Flat => [dot(point, x), dot(point, y)]);
  const { turn, low, size } = smallestRectangle(flat);
  const placed = flat.map((place, at) => {
    const [a, b] = turned(place, turn);
    return { point: points[at]!, u: (a - low[0]) / size[0], v: (b - low[1]) / size[1] };
  });
  const heights = points.map((point) => dot(point, normal));
  if (isLayered(placed, heights, Math.min(...size))) {
    throw noResult(
      'the points lie in several layers, as around a body: fit a sheet to those of each side',
    );
  }
  return placed;
}

const PER_CELL = 8; // points, on average
const FLAT = 0.2; // of the width: how high a layer may be that is only rough

/** Whether points that lie beside each other in the plane mostly lie far apart across it. */
function isLayered(
  placed: readonly PlacedPoint[],
  heights: readonly number[],
  width: number,
): boolean {
  const heightOf = (numbers: readonly number[]) => {
    let [low, high] = [Infinity, -Infinity];
    for (const at of numbers) {
      low = Math.min(low, heights[at]!);
      high = Math.max(high, heights[at]!);
    }
    return high - low;
  };
  const depth = heightOf([...heights.keys()]);
  if (depth < FLAT * width) return false;
  const cells = Math.ceil(Math.sqrt(placed.length / PER_CELL));
  const cellOf = (share: number) => Math.min(Math.floor(share * cells), cells - 1);
  const groups = Map.groupBy(placed.keys(), (at) => {
    const { u, v } = placed[at]!;
    return cellOf(u) * cells + cellOf(v);
  });
  const full = [...groups.values()].filter(({ length }) => length >= PER_CELL / 2);
  const thick = full.filter((numbers) => heightOf(numbers) > depth / 2);
  return cells >= 3 && thick.length > full.length / 2;
}

/** The normal of the plane that the points lie along. */
function normalOfPoints(points: readonly Vector[]): Vector {
  const total = points.reduce((sum, point) => combine(sum, 1, point, 0, point), [
    0, 0, 0,
  ] as Vector);
  const middle = total.map((part) => part / points.length) as unknown as Vector;
  const away = points.map((point) => subtract(point, middle));
  const sumOf = (a: number, b: number) => away.reduce((sum, one) => sum + one[a]! * one[b]!, 0);
  const [xx, yy, zz, xy, xz, yz] = [
    sumOf(0, 0),
    sumOf(1, 1),
    sumOf(2, 2),
    sumOf(0, 1),
    sumOf(0, 2),
    sumOf(1, 2),
  ];
  // The plane as a function of the two axes that it runs along best.
  const candidates: Vector[] = [
    [yy * zz - yz * yz, xz * yz - xy * zz, xy * yz - xz * yy],
    [xz * yz - xy * zz, xx * zz - xz * xz, xy * xz - yz * xx],
    [xy * yz - xz * yy, xy * xz - yz * xx, xx * yy - xy * xy],
  ];
  const best = candidates.reduce((a, b, axis) => (b[axis]! > a[candidates.indexOf(a)]! ? b : a));
  if (!(norm(best) > 1e-12 * (xx + yy + zz) ** 2)) throw noResult('the points lie on a line');
  return unit(best);
}

type Flat = readonly [x: number, y: number];

const turned = ([x, y]: Flat, [cos, sin]: Flat): Flat => [x * cos + y * sin, y * cos - x * sin];

/** The smallest rectangle around points has a side along one of their hull. */
function smallestRectangle(points: readonly Flat[]) {
  const hull = hullOf(points);
  const rectangles = hull.map((start, at) => {
    const [endX, endY] = hull[(at + 1) % hull.length]!;
    const side: Flat = [endX - start[0], endY - start[1]];
    const length = Math.hypot(...side);
    const turn: Flat = [side[0] / length, side[1] / length];
    const places = hull.map((corner) => turned(corner, turn));
    const [xs, ys] = [places.map(([x]) => x), places.map(([, y]) => y)];
    const low: Flat = [Math.min(...xs), Math.min(...ys)];
    const size: Flat = [Math.max(...xs) - low[0], Math.max(...ys) - low[1]];
    return { turn, low, size };
  });
  return rectangles.reduce((best, one) =>
    one.size[0] * one.size[1] < best.size[0] * best.size[1] * (1 - 1e-9) ? one : best,
  );
}

/** The corners around the points, counterclockwise. */
function hullOf(points: readonly Flat[]): Flat[] {
  const sorted = points.toSorted(([ax, ay], [bx, by]) => ax - bx || ay - by);
  const halfOf = (ordered: readonly Flat[]) => {
    const half: Flat[] = [];
    for (const point of ordered) {
      while (half.length > 1 && !turnsLeft(half.at(-2)!, half.at(-1)!, point)) half.pop();
      half.push(point);
    }
    return half.slice(0, -1);
  };
  return [...halfOf(sorted), ...halfOf(sorted.toReversed())];
}

const turnsLeft = ([ax, ay]: Flat, [bx, by]: Flat, [cx, cy]: Flat): boolean =>
  (bx - ax) * (cy - ay) - (by - ay) * (cx - ax) > 0;
