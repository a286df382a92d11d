import { checkDistance, type Point } from '../arguments.ts';
import { Body } from '../body.ts';
import { invalid } from '../error.ts';
import { buildTriangleTree } from './triangle-tree.ts';

/** Vertices and triangles as flat lists of three numbers each; triangles are counter-clockwise seen from outside. */
export interface Mesh {
  readonly vertices: ArrayLike<number>;
  readonly triangles: ArrayLike<number>;
}

/** A body with the faces of a closed mesh, to be blended, cut and filled like any other. */
export function fromMesh({ vertices, triangles }: Mesh): Body {
  if (!(vertices?.length > 0) || vertices.length % 3 !== 0) {
    throw invalid('fromMesh() needs vertices, three numbers for each.');
  }
  if (!(triangles?.length > 0) || triangles.length % 3 !== 0) {
    throw invalid('fromMesh() needs triangles, three vertices for each.');
  }
  const points = Float64Array.from(vertices, (value) => checkDistance('vertex coordinate', value));
  const welded = weldTriangles(points, triangles);
  checkClosed(welded);

  const order = inSpace(points, welded);
  const corners = new Float64Array(9 * order.length);
  order.forEach((triangle, at) => {
    for (let corner = 0; corner < 3; corner++) {
      const vertex = 3 * welded[3 * triangle + corner]!;
      corners.set(points.subarray(vertex, vertex + 3), 9 * at + 3 * corner);
    }
  });
  const tree = buildTriangleTree(corners);
  const [x0, y0, z0, x1, y1, z1] = tree.boxes as unknown as [...Point, ...Point];
  if (!(x0 < x1 && y0 < y1 && z0 < z1)) {
    throw invalid('fromMesh() needs a closed mesh, not a flat one.');
  }
  if (isTwoSided(welded)) {
    throw invalid(
      'fromMesh() needs a mesh with an inside; this one has each triangle for both sides.',
    );
  }
  return new Body('triangles', [], { min: [x0, y0, z0], max: [x1, y1, z1] }, [], tree);
}

/** Names equal points alike, as many files repeat them for each triangle, and leaves out triangles that are only a line. */
function weldTriangles(points: Float64Array, triangles: ArrayLike<number>): Uint32Array {
  const firstOf = new Map<string, number>();
  const same = Uint32Array.from({ length: points.length / 3 }, (_, vertex) => {
    const [x, y, z] = points.subarray(3 * vertex, 3 * vertex + 3);
    return firstOf.getOrInsertComputed(`${x} ${y} ${z}`, () => vertex);
  });
  const kept: number[] = [];
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [0, 1, 2].map((corner) => {
      const vertex = triangles[at + corner]!;
      if (vertex in same) return same[vertex]!;
      throw invalid(`Triangle ${at / 3} names vertex ${vertex}, which the mesh doesn't have.`);
    }) as [number, number, number];
    if (a !== b && b !== c && c !== a) kept.push(a, b, c);
  }
  return Uint32Array.from(kept);
}

const MOST_VERTICES = 2 ** 26; // a pair of them is one exact number

function checkClosed(triangles: Uint32Array): void {
  const balances = new Map<number, number>();
  for (let at = 0; at < triangles.length; at++) {
    const from = triangles[at]!;
    const to = triangles[at % 3 === 2 ? at - 2 : at + 1]!;
    const edge = Math.min(from, to) * MOST_VERTICES + Math.max(from, to);
    balances.set(edge, (balances.get(edge) ?? 0) + (from < to ? 1 : -1));
  }
  let open = 0;
  for (const balance of balances.values()) if (balance !== 0) open++;
  if (open > 0) {
    throw invalid(`fromMesh() needs a closed mesh; ${open} of its edges lack a triangle.`);
  }
}

/** Some programs write each triangle twice, once for each side, so that it is seen from both. */
function isTwoSided(triangles: Uint32Array): boolean {
  const balances = new Map<string, number>();
  for (let at = 0; at < triangles.length; at += 3) {
    const corners = triangles.subarray(at, at + 3);
    const [a, b, c] = corners as unknown as Point;
    const side = Number(a < b) + Number(b < c) + Number(c < a) === 2 ? 1 : -1;
    const triangle = corners.toSorted().join();
    balances.set(triangle, (balances.get(triangle) ?? 0) + side);
  }
  return balances.values().every((balance) => balance === 0);
}

/** The triangles in an order in which neighbours mostly follow each other. */
function inSpace(points: Float64Array, triangles: Uint32Array): Uint32Array {
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  for (let at = 0; at < points.length; at++) {
    least[at % 3] = Math.min(least[at % 3]!, points[at]!);
    most[at % 3] = Math.max(most[at % 3]!, points[at]!);
  }
  const size = Math.max(...most.map((to, axis) => to - least[axis]!));
  const keys = Float64Array.from({ length: triangles.length / 3 }, (_, triangle) => {
    let key = 0;
    const cell = least.map((from, axis) => {
      const sum = [0, 1, 2].reduce(
        (part, corner) => part + points[3 * triangles[3 * triangle + corner]! + axis]!,
        0,
      );
      return Math.floor(((sum / 3 - from) / size) * 1023.9);
    });
    // The bits of all three in turn, so that a cube of space is one stretch of the order
    for (let bit = 9; bit >= 0; bit--) {
      for (const place of cell) key = 2 * key + ((place >> bit) & 1);
    }
    return key;
  });
  return Uint32Array.from(keys.keys()).toSorted((a, b) => keys[a]! - keys[b]! || a - b);
}
