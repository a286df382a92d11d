import { checkDistance, type Point } from '../arguments.ts';
import { Body } from '../body.ts';
import { invalid } from '../error.ts';
import { lengthOf } from '../vectors.ts';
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
  const normals = normalsOf(points, welded);

  const order = inSpace(points, welded);
  const corners = new Float64Array(9 * order.length);
  const ordered = new Float32Array(21 * order.length);
  order.forEach((triangle, at) => {
    for (let corner = 0; corner < 3; corner++) {
      const vertex = 3 * welded[3 * triangle + corner]!;
      corners.set(points.subarray(vertex, vertex + 3), 9 * at + 3 * corner);
    }
    ordered.set(normals.subarray(21 * triangle, 21 * triangle + 21), 21 * at);
  });
  const tree = buildTriangleTree(corners, ordered);
  const [x0, y0, z0, x1, y1, z1] = tree.boxes as unknown as [...Point, ...Point];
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

/**
 * A point next to an edge or a corner is outside if it lies before the faces there on average, each weighed by its angle.
 * Any other average is wrong at some corners.
 */
function normalsOf(points: Float64Array, triangles: Uint32Array): Float32Array {
  const count = triangles.length / 3;
  const faces = new Float64Array(3 * count);
  const corners = new Float64Array(points.length);
  const edges = new Map<number, { balance: number; normal: [number, number, number] }>();
  const edgeOf = (triangle: number, edge: number) => {
    const from = triangles[3 * triangle + edge]!;
    const to = triangles[3 * triangle + ((edge + 1) % 3)]!;
    const key = Math.min(from, to) * points.length + Math.max(from, to);
    const known = edges.getOrInsertComputed(key, () => ({ balance: 0, normal: [0, 0, 0] }));
    return { known, step: from < to ? 1 : -1 };
  };
  let volume = 0;
  for (let triangle = 0; triangle < count; triangle++) {
    const places = [0, 1, 2].map((corner) => {
      const at = 3 * triangles[3 * triangle + corner]!;
      return [points[at]!, points[at + 1]!, points[at + 2]!] as const;
    }) as [Point, Point, Point];
    const cross = product(minus(places[1], places[0]), minus(places[2], places[0]));
    volume += dot(cross, places[0]);
    const size = lengthOf(...cross) || 1; // a triangle that is only a line looks nowhere
    for (let axis = 0; axis < 3; axis++) faces[3 * triangle + axis] = cross[axis]! / size;
    for (let corner = 0; corner < 3; corner++) {
      const angle = angleAt(places, corner);
      const { known, step } = edgeOf(triangle, corner);
      known.balance += step;
      for (let axis = 0; axis < 3; axis++) {
        const part = faces[3 * triangle + axis]!;
        corners[3 * triangles[3 * triangle + corner]! + axis]! += angle * part;
        known.normal[axis]! += part;
      }
    }
  }
  let open = 0;
  for (const { balance } of edges.values()) if (balance !== 0) open++;
  if (open > 0 || volume === 0) {
    throw invalid(`fromMesh() needs a closed mesh; ${open} of its edges lack a triangle.`);
  }

  const outward = volume > 0 ? 1 : -1; // some programs write their meshes inside out
  const normals = new Float32Array(21 * count);
  for (let triangle = 0; triangle < count; triangle++) {
    const parts = [
      faces.subarray(3 * triangle, 3 * triangle + 3),
      ...[0, 1, 2].map((corner) => {
        const at = 3 * triangles[3 * triangle + corner]!;
        return corners.subarray(at, at + 3);
      }),
      ...[0, 1, 2].map((edge) => edgeOf(triangle, edge).known.normal),
    ];
    parts.forEach((normal, part) => {
      for (let axis = 0; axis < 3; axis++) {
        normals[21 * triangle + 3 * part + axis] = outward * normal[axis]!;
      }
    });
  }
  return normals;
}

function angleAt(places: readonly Point[], corner: number): number {
  const at = places[corner]!;
  const one = minus(places[(corner + 1) % 3]!, at);
  const other = minus(places[(corner + 2) % 3]!, at);
  const cosine = dot(one, other) / (lengthOf(...one) * lengthOf(...other));
  const part = Math.min(Math.abs(cosine), 1);
  // Handbook of Mathematical Functions, 4.4.45: the arc cosine to four digits, the same on every engine
  const series = 1.570_728_8 + part * (-0.212_114_4 + part * (0.074_261 - part * 0.018_729_3));
  const angle = Math.sqrt(1 - part) * series;
  return cosine < 0 ? Math.PI - angle : angle;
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

function minus(a: Point, b: Point): Point {
  return [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
}

function dot(a: Point, b: Point): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

function product(a: Point, b: Point): Point {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
}
