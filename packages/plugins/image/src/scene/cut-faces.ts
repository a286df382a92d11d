import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import earcut from 'earcut';

/** The face that closes a body where a plane has cut it. */
export interface CutFace {
  readonly positions: Float32Array;
  readonly triangles: Uint32Array;
}

/** Takes segments of two points each, and gives nothing where they leave a gap: the body was open. */
export function fillSeam(seam: Float32Array, normal: Vector): CutFace | undefined {
  const { points, neighbours } = joinSegments(seam);
  if (neighbours.some(({ length }) => length % 2 === 1)) return undefined;
  const [u, v] = axesOf(normal);
  const flat = points.map((point): Point => [dot(point, u), dot(point, v)]);
  const triangles = groupLoops(findLoops(neighbours, flat), flat).flatMap((group) => {
    const vertices = group.flat();
    const holes = group.slice(1).map((_, index) => group.slice(0, index + 1).flat().length);
    return earcut(
      vertices.flatMap((vertex) => flat[vertex]!),
      holes,
    ).map((corner) => vertices[corner]!);
  });
  return { positions: new Float32Array(points.flat()), triangles: new Uint32Array(triangles) };
}

type Point = readonly [number, number];

/** Points that several segments end in. */
interface JoinedSegments {
  readonly points: Vector[];
  /** Where the segments of each point lead. */
  readonly neighbours: number[][];
}

function joinSegments(seam: Float32Array): JoinedSegments {
  const points: Vector[] = [];
  const neighbours: number[][] = [];
  const numbers = new Map<string, number>();
  const numberOf = (at: number) => {
    const point: Vector = [seam[at]!, seam[at + 1]!, seam[at + 2]!];
    const key = point.join();
    const known = numbers.get(key);
    if (known !== undefined) return known;
    numbers.set(key, points.length);
    neighbours.push([]);
    return points.push(point) - 1;
  };
  for (let at = 0; at < seam.length; at += 6) {
    const [start, end] = [numberOf(at), numberOf(at + 3)];
    if (start === end) continue; // the plane only touched a corner
    const place = neighbours[start]!.indexOf(end);
    if (place < 0) {
      neighbours[start]!.push(end);
      neighbours[end]!.push(start);
    } else {
      // Two outlines share this segment: there is material on both sides of it, or on none.
      neighbours[start]!.splice(place, 1);
      neighbours[end]!.splice(neighbours[end]!.indexOf(start), 1);
    }
  }
  return { points, neighbours };
}

/** Uses up the segments. Loops may touch in points, but don't cross each other or themselves. */
function findLoops(neighbours: number[][], points: readonly Point[]): number[][] {
  const loops: number[][] = [];
  const places = points.map(() => -1); // of the points on the path
  for (const [start, open] of neighbours.entries()) {
    const path = [start];
    places[start] = 0;
    while (open.length > 0 || path.length > 1) {
      const next = takeNext(neighbours, points, path);
      const place = places[next]!;
      if (place < 0) {
        places[next] = path.push(next) - 1;
        continue;
      }
      const loop = path.splice(place + 1);
      for (const point of loop) places[point] = -1;
      loops.push([next, ...loop]);
    }
    places[start] = -1;
  }
  return loops;
}

/** Where several segments go on, the one furthest to the left does: so the path stays on one side of the others. */
function takeNext(
  neighbours: number[][],
  points: readonly Point[],
  path: readonly number[],
): number {
  const point = path.at(-1)!;
  const open = neighbours[point]!;
  const before = path.at(-2);
  if (open.length > 1 && before !== undefined) {
    const back = directionTo(points, point, before);
    const turnTo = (next: number) =>
      (back - directionTo(points, point, next) + 2 * Math.PI) % (2 * Math.PI);
    open.sort((one, other) => turnTo(other) - turnTo(one));
  }
  const next = open.pop()!;
  neighbours[next]!.splice(neighbours[next]!.indexOf(point), 1);
  return next;
}

function directionTo(points: readonly Point[], from: number, to: number): number {
  const [[startX, startY], [endX, endY]] = [points[from]!, points[to]!];
  return Math.atan2(endY - startY, endX - startX);
}

/** Puts each loop that bounds material before the holes in it. */
function groupLoops(loops: readonly number[][], points: readonly Point[]): number[][][] {
  const shapes = loops
    .map((loop) => createShape(loop, points))
    .toSorted((first, second) => second.area - first.area);
  const groups = new Map<Shape, number[][]>();
  for (const [index, shape] of shapes.entries()) {
    const inner = innerPointOf(shape);
    const around = shapes.slice(0, index).filter((larger) => contains(larger, inner));
    const isHole = around.length % 2 === 1;
    if (isHole) groups.get(around.at(-1)!)?.push(shape.loop);
    else groups.set(shape, [shape.loop]);
  }
  return [...groups.values()];
}

interface Shape {
  readonly loop: number[];
  readonly corners: readonly Point[];
  readonly min: Point;
  readonly max: Point;
  readonly area: number;
}

function createShape(loop: number[], points: readonly Point[]): Shape {
  const corners = loop.map((vertex) => points[vertex]!);
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  const extreme = (pick: (a: number, b: number) => number): Point => [
    xs.reduce(pick),
    ys.reduce(pick),
  ];
  const [min, max] = [extreme((a, b) => Math.min(a, b)), extreme((a, b) => Math.max(a, b))];
  const [originX, originY] = min;
  let doubled = 0;
  for (const [index, [x, y]] of corners.entries()) {
    const [lastX, lastY] = corners.at(index - 1)!;
    doubled += (lastX - originX) * (y - originY) - (x - originX) * (lastY - originY);
  }
  return { loop, corners, min, max, area: Math.abs(doubled) / 2 };
}

/** A point off all sides, also of other loops that touch this one: at the height that is furthest from any corner. */
function innerPointOf({ corners }: Shape): Point {
  const heights = corners.map(([, y]) => y).toSorted((a, b) => a - b);
  const gaps = heights.slice(1).map((height, index) => height - heights[index]!);
  const widest = gaps.indexOf(gaps.reduce((a, b) => Math.max(a, b)));
  const y = heights[widest]! + gaps[widest]! / 2;
  const [left, right] = crossingsAt(corners, y).toSorted((a, b) => a - b);
  return [(left! + right!) / 2, y];
}

function contains({ corners, min, max }: Shape, [x, y]: Point): boolean {
  if (x < min[0] || x > max[0] || y < min[1] || y > max[1]) return false;
  return crossingsAt(corners, y).filter((crossing) => x < crossing).length % 2 === 1;
}

/** Where a level line meets the sides. */
function crossingsAt(corners: readonly Point[], y: number): number[] {
  const crossings: number[] = [];
  for (const [index, [endX, endY]] of corners.entries()) {
    const [startX, startY] = corners.at(index - 1)!;
    if (startY > y === endY > y) continue;
    crossings.push(startX + ((y - startY) / (endY - startY)) * (endX - startX));
  }
  return crossings;
}

/** Two directions within the plane. */
function axesOf(normal: Vector): readonly [Vector, Vector] {
  const [x, y, z] = normal.map(Math.abs) as [number, number, number];
  const across: Vector = x <= y && x <= z ? [1, 0, 0] : y <= z ? [0, 1, 0] : [0, 0, 1];
  const first = normalize(cross(normal, across));
  return [first, cross(normal, first)];
}
