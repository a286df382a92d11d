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
  const loops = findLoops(neighbours);
  if (!loops) return undefined;
  const [u, v] = axesOf(normal);
  const flat = points.map((point): Point => [dot(point, u), dot(point, v)]);
  const triangles = groupLoops(loops, flat).flatMap((group) => {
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
    neighbours[start]!.push(end);
    neighbours[end]!.push(start);
  }
  return { points, neighbours };
}

/** Uses up the segments. */
function findLoops(neighbours: number[][]): number[][] | undefined {
  if (neighbours.some(({ length }) => length % 2 === 1)) return undefined;
  const loops: number[][] = [];
  for (const [start, open] of neighbours.entries()) {
    while (open.length > 0) {
      const loop: number[] = [];
      let point = start;
      do {
        loop.push(point);
        const next: number = neighbours[point]!.pop()!;
        const back = neighbours[next]!;
        back.splice(back.lastIndexOf(point), 1);
        point = next;
      } while (point !== start);
      loops.push(loop);
    }
  }
  return loops;
}

/** Puts each loop that bounds material before the holes in it. */
function groupLoops(loops: readonly number[][], points: readonly Point[]): number[][][] {
  const shapes = loops
    .filter((loop) => loop.length > 2)
    .map((loop) => createShape(loop, points))
    .toSorted((first, second) => second.size - first.size);
  const groups = new Map<Shape, number[][]>();
  for (const [index, shape] of shapes.entries()) {
    const around = shapes.slice(0, index).filter((larger) => contains(larger, shape.corners[0]!));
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
  /** The size of the box around it. */
  readonly size: number;
}

function createShape(loop: number[], points: readonly Point[]): Shape {
  const corners = loop.map((vertex) => points[vertex]!);
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  const extreme = (pick: (a: number, b: number) => number): Point => [
    xs.reduce(pick),
    ys.reduce(pick),
  ];
  const [min, max] = [extreme((a, b) => Math.min(a, b)), extreme((a, b) => Math.max(a, b))];
  return { loop, corners, min, max, size: (max[0] - min[0]) * (max[1] - min[1]) };
}

function contains({ corners, min, max }: Shape, [x, y]: Point): boolean {
  if (x < min[0] || x > max[0] || y < min[1] || y > max[1]) return false;
  let isInside = false;
  for (const [index, [endX, endY]] of corners.entries()) {
    const [startX, startY] = corners.at(index - 1)!;
    if (startY > y === endY > y) continue;
    if (x < startX + ((y - startY) / (endY - startY)) * (endX - startX)) isInside = !isInside;
  }
  return isInside;
}

/** Two directions within the plane. */
function axesOf(normal: Vector): readonly [Vector, Vector] {
  const [x, y, z] = normal.map(Math.abs) as [number, number, number];
  const across: Vector = x <= y && x <= z ? [1, 0, 0] : y <= z ? [0, 1, 0] : [0, 0, 1];
  const first = normalize(cross(normal, across));
  return [first, cross(normal, first)];
}
