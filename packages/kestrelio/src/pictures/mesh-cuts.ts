import { pyround } from '../planar/complex.ts';

/*
 * Triangles that share no corners, as pictures need them: nine numbers each, x, y and z of its three corners.
 * Segments have six numbers, x, y and z of both ends.
 */

export type Triple = readonly [x: number, y: number, z: number];

/** A plane that cuts away what lies on the side of its normal. */
export class _Cut {
  readonly origin: Triple;
  /** A unit vector. */
  readonly normal: Triple;
  /** Whether the face that the cut opens is filled. */
  readonly cap: boolean;

  constructor(origin: Triple, normal: Triple, cap: boolean) {
    this.origin = origin;
    this.normal = normal;
    this.cap = cap;
  }

  /** The plane moved along its normal. */
  moved(distance: number): _Cut {
    const { origin: o, normal: n } = this;
    const origin = [
      o[0] + distance * n[0],
      o[1] + distance * n[1],
      o[2] + distance * n[2],
    ] as const;
    return new _Cut(origin, n, this.cap);
  }

  /** How far the point that stands at `at` lies on the side that is cut away. */
  distance(points: ArrayLike<number>, at = 0): number {
    const { origin, normal } = this;
    return (
      (points[at]! - origin[0]) * normal[0] +
      (points[at + 1]! - origin[1]) * normal[1] +
      (points[at + 2]! - origin[2]) * normal[2]
    );
  }
}

/** Numbers keys of two or three integers in the order in which they first occur. */
export class _KeyIndex {
  readonly keys: Int32Array;
  readonly width: 2 | 3;
  size = 0;
  readonly table: Int32Array;
  readonly mask: number;

  /** The table never grows: `capacity` is how many different keys there can be. */
  constructor(capacity: number, width: 2 | 3) {
    this.keys = new Int32Array(capacity * width);
    this.width = width;
    let slots = 16;
    while (slots < 2 * capacity) slots *= 2;
    this.table = new Int32Array(slots).fill(-1);
    this.mask = slots - 1;
  }

  index(a: number, b: number, c = 0): number {
    const { keys, width, table, mask } = this;
    let slot =
      (Math.imul(a, 73_856_093) ^ Math.imul(b, 19_349_663) ^ Math.imul(c, 83_492_791)) & mask;
    for (let id = table[slot]!; id >= 0; id = table[slot]!) {
      const at = id * width;
      if (keys[at] === a && keys[at + 1] === b && (width === 2 || keys[at + 2] === c)) return id;
      slot = (slot + 1) & mask;
    }
    const id = this.size;
    this.size += 1;
    keys[id * width] = a;
    keys[id * width + 1] = b;
    if (width === 3) keys[id * width + 2] = c;
    table[slot] = id;
    return id;
  }
}

/** The edges that exactly two triangles share: both triangles, and the edges as segments. */
export type Adjacency = readonly [t0: Int32Array, t1: Int32Array, ends: Float64Array];

export function _adjacency(corners: Float64Array): Adjacency {
  const { vertexOf, points } = weld(corners);
  const count = corners.length / 9;
  const edges = new _KeyIndex(3 * count, 2);
  const first = new Int32Array(3 * count);
  const second = new Int32Array(3 * count);
  const uses = new Uint32Array(3 * count);
  for (let side = 0; side < 3; side += 1) {
    for (let triangle = 0; triangle < count; triangle += 1) {
      const a = vertexOf[3 * triangle + side]!;
      const b = vertexOf[3 * triangle + ((side + 1) % 3)]!;
      if (a === b) continue;
      const edge = edges.index(Math.min(a, b), Math.max(a, b));
      if (uses[edge] === 0) first[edge] = triangle;
      else if (uses[edge] === 1) second[edge] = triangle;
      uses[edge]! += 1;
    }
  }
  const inner: number[] = [];
  for (let edge = 0; edge < edges.size; edge += 1) if (uses[edge] === 2) inner.push(edge);
  const ends = new Float64Array(6 * inner.length);
  for (const [at, edge] of inner.entries()) {
    const [a, b] = inKeyOrder(points.keys, edges.keys[2 * edge]!, edges.keys[2 * edge + 1]!);
    for (let axis = 0; axis < 3; axis += 1) {
      ends[6 * at + axis] = corners[3 * points.firstCorner[a]! + axis]!;
      ends[6 * at + 3 + axis] = corners[3 * points.firstCorner[b]! + axis]!;
    }
  }
  return [
    Int32Array.from(inner, (edge) => first[edge]!),
    Int32Array.from(inner, (edge) => second[edge]!),
    ends,
  ];
}

/** One vertex for the corners that lie within about a billionth of the model's size. */
function weld(corners: Float64Array) {
  const count = corners.length / 3;
  let size = count === 0 ? 1 : 0;
  for (const value of corners) size = Math.max(size, Math.abs(value));
  const step = Math.max(size * 1e-9, 1e-300);
  const index = new _KeyIndex(count, 3);
  const firstCorner = new Int32Array(count);
  const vertexOf = new Int32Array(count);
  const keyAt = (at: number) => pyround(corners[at]! / step) | 0;
  for (let corner = 0; corner < count; corner += 1) {
    const known = index.size;
    const at = 3 * corner;
    const vertex = index.index(keyAt(at), keyAt(at + 1), keyAt(at + 2));
    if (vertex === known) firstCorner[vertex] = corner;
    vertexOf[corner] = vertex;
  }
  return { vertexOf, points: { keys: index.keys, firstCorner } };
}

/** The order doesn't depend on which triangle comes first, so that both draw the same line. */
function inKeyOrder(keys: Int32Array, a: number, b: number): readonly [number, number] {
  for (let axis = 0; axis < 3; axis += 1) {
    const difference = keys[3 * a + axis]! - keys[3 * b + axis]!;
    if (difference !== 0) return difference < 0 ? [a, b] : [b, a];
  }
  return [a, b];
}

/**
 * Where the segment from a to b crosses the plane, from which they lie `da` and `db` away, with the normal and the value
 * there. It starts from the end that stays, so that the triangles on both sides of an edge get the very same point.
 */
export function _crossPoint(
  a: Triple,
  b: Triple,
  na: Triple,
  nb: Triple,
  va: number,
  vb: number,
  da: number,
  db: number,
): readonly [point: Triple, normal: Triple, value: number] {
  if (da > 0) return _crossPoint(b, a, nb, na, vb, va, db, da);
  const t = da / (da - db);
  const between = (from: Triple, to: Triple): Triple => [
    from[0] + (to[0] - from[0]) * t,
    from[1] + (to[1] - from[1]) * t,
    from[2] + (to[2] - from[2]) * t,
  ];
  return [between(a, b), between(na, nb), va + (vb - va) * t];
}

export const _tripleAt = (numbers: ArrayLike<number>, at: number): Triple => [
  numbers[at]!,
  numbers[at + 1]!,
  numbers[at + 2]!,
];

const NONE: Triple = [0, 0, 0];

/** The outline of the face that a cut opens, as segments. */
export function _crossings(corners: Float64Array, cut: _Cut): Float64Array {
  const found: number[] = [];
  for (let at = 0; at < corners.length; at += 9) {
    const away = [0, 3, 6].map((corner) => cut.distance(corners, at + corner));
    const lone = _loneCorner(away);
    if (lone < 0) continue;
    for (const next of [(lone + 1) % 3, (lone + 2) % 3]) {
      const [from, to] = [_tripleAt(corners, at + 3 * lone), _tripleAt(corners, at + 3 * next)];
      found.push(..._crossPoint(from, to, NONE, NONE, 0, 0, away[lone]!, away[next]!)[0]);
    }
  }
  return Float64Array.from(found);
}

/** The corner that is alone on its side of the plane, or −1 where all are on one. */
export function _loneCorner(away: readonly number[]): number {
  const beyond = away.filter((distance) => distance > 0).length;
  if (beyond === 0 || beyond === 3) return -1;
  return away.findIndex((distance) => distance > 0 === (beyond === 1));
}

/** The segments without what is cut away. */
export function _clipSegments(segments: Float64Array, cut: _Cut): Float64Array {
  if (segments.length === 0) return segments;
  const kept: number[] = [];
  for (let at = 0; at < segments.length; at += 6) {
    const [a, b] = [_tripleAt(segments, at), _tripleAt(segments, at + 3)];
    const [da, db] = [cut.distance(a), cut.distance(b)];
    if (da > 0 && db > 0) continue;
    kept.push(...(da > 0 ? movedOnto(b, a, db, da) : a), ...(db > 0 ? movedOnto(a, b, da, db) : b));
  }
  return Float64Array.from(kept);
}

function movedOnto(from: Triple, to: Triple, e: number, d: number): Triple {
  const t = e / (e - d);
  return [
    from[0] + (to[0] - from[0]) * t,
    from[1] + (to[1] - from[1]) * t,
    from[2] + (to[2] - from[2]) * t,
  ];
}
