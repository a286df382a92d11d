import type { Places, Samples } from '../fields.ts';

/**
 * The triangles of a closed mesh in boxes within boxes. Node n holds nodes 2n + 1 and 2n + 2; the last `leaves` nodes hold
 * triangles, as many in each as in the next. It is plain data, which threads are sent.
 */
export interface TriangleTree {
  readonly leaves: number;
  /** Least x, y and z and greatest x, y and z of each node. */
  readonly boxes: Float64Array;
  /** Nine numbers for each triangle. */
  readonly corners: Float64Array;
}

const TRIANGLES_IN_LEAF = 4;

/** Takes triangles that lie near each other in the list as they do in space. */
export function buildTriangleTree(corners: Float64Array): TriangleTree {
  const count = corners.length / 9;
  let leaves = 1;
  while (leaves * TRIANGLES_IN_LEAF < count) leaves *= 2;
  const boxes = new Float64Array((2 * leaves - 1) * 6);
  for (let node = 2 * leaves - 2; node >= 0; node--) {
    const box = boxes
      .subarray(6 * node, 6 * node + 6)
      .fill(Infinity, 0, 3)
      .fill(-Infinity, 3);
    const leaf = node - (leaves - 1);
    if (leaf >= 0) {
      const end = 9 * firstOf(leaf + 1, leaves, count);
      for (let at = 9 * firstOf(leaf, leaves, count); at < end; at++) {
        const axis = at % 3;
        box[axis] = Math.min(box[axis]!, corners[at]!);
        box[3 + axis] = Math.max(box[3 + axis]!, corners[at]!);
      }
      continue;
    }
    for (const child of [2 * node + 1, 2 * node + 2]) {
      for (let axis = 0; axis < 3; axis++) {
        box[axis] = Math.min(box[axis]!, boxes[6 * child + axis]!);
        box[3 + axis] = Math.max(box[3 + axis]!, boxes[6 * child + 3 + axis]!);
      }
    }
  }
  return { leaves, boxes, corners };
}

/** The first triangle of a leaf. */
function firstOf(leaf: number, leaves: number, count: number): number {
  return Math.floor((leaf * count) / leaves);
}

/** The distance of each sample from the mesh, negative inside. */
export function distancesTo(tree: TriangleTree, places: Places, out: Samples): void {
  const { xs, ys, zs, ofX, ofY, ofZ } = places;
  const search = new NearestPoint(tree);
  const line = new CrossedLine(tree);
  for (let at = 0; at < out.length; at++) {
    const [x, y, z] = [xs[ofX[at]!]!, ys[ofY[at]!]!, zs[ofZ[at]!]!];
    const distance = search.distance(x, y, z);
    out[at] = line.isInside(x, y, z) ? -distance : distance;
  }
}

/**
 * Tells inside from outside by the faces that a line along x crosses. Meshes may cross themselves: the nearest face alone
 * would tell it wrongly there, and as far away as it is the nearest.
 */
class CrossedLine {
  readonly #tree: TriangleTree;
  readonly #open = new Int32Array(64);
  /** The samples of a row lie on one line. */
  #y = Number.NaN;
  #z = Number.NaN;
  /** Where it crosses faces, and from which side. */
  #places: number[] = [];
  #turns: number[] = [];

  constructor(tree: TriangleTree) {
    this.#tree = tree;
  }

  isInside(x: number, y: number, z: number): boolean {
    if (y !== this.#y || z !== this.#z) this.#cross(y, z);
    let turns = 0;
    for (let at = 0; at < this.#places.length; at++) {
      if (this.#places[at]! > x) turns += this.#turns[at]!;
    }
    return turns !== 0;
  }

  #cross(y: number, z: number): void {
    this.#y = y;
    this.#z = z;
    this.#places = [];
    this.#turns = [];
    const { boxes, leaves, corners } = this.#tree;
    const count = corners.length / 9;
    const open = this.#open;
    let depth = 0;
    open[depth++] = 0;
    while (depth > 0) {
      const node = open[--depth]!;
      const box = 6 * node;
      if (y < boxes[box + 1]! || y > boxes[box + 4]!) continue;
      if (z < boxes[box + 2]! || z > boxes[box + 5]!) continue;
      if (node < leaves - 1) {
        open[depth++] = 2 * node + 1;
        open[depth++] = 2 * node + 2;
        continue;
      }
      const leaf = node - (leaves - 1);
      const end = firstOf(leaf + 1, leaves, count);
      for (let triangle = firstOf(leaf, leaves, count); triangle < end; triangle++) {
        const a = 9 * triangle;
        const turns =
          turnOf(corners, a, a + 3, y, z) +
          turnOf(corners, a + 3, a + 6, y, z) +
          turnOf(corners, a + 6, a, y, z);
        if (turns === 0) continue;
        this.#places.push(placeOn(corners, a, y, z));
        this.#turns.push(turns);
      }
    }
  }
}

/**
 * How an edge, seen along x, goes around the line. Both triangles of an edge get the same number but for its sign, however
 * it is rounded, so no line slips between them.
 */
function turnOf(corners: Float64Array, from: number, to: number, y: number, z: number): number {
  const isUp = corners[from + 2]! <= z;
  if (isUp === corners[to + 2]! <= z) return 0;
  const low = isUp ? from : to;
  const high = isUp ? to : from;
  const lowY = corners[low + 1]!;
  const lowZ = corners[low + 2]!;
  const side = (corners[high + 1]! - lowY) * (z - lowZ) - (y - lowY) * (corners[high + 2]! - lowZ);
  if (side <= 0) return 0;
  return isUp ? 1 : -1;
}

/**
 * Where the line crosses a triangle: between the two edges that reach its height. That is on the triangle even where the
 * line runs along it, and rounding alone decides whether they cross.
 */
function placeOn(corners: Float64Array, a: number, y: number, z: number): number {
  const [isUp, isNextUp, isLastUp] = [
    corners[a + 2]! > z,
    corners[a + 5]! > z,
    corners[a + 8]! > z,
  ];
  let alone = 6; // the corner above or below the line that both edges start from
  if (isNextUp === isLastUp) alone = 0;
  else if (isUp === isLastUp) alone = 3;
  const from = a + alone;
  const one = a + ((alone + 3) % 9);
  const other = a + ((alone + 6) % 9);
  const height = z - corners[from + 2]!;
  const onOne = height / (corners[one + 2]! - corners[from + 2]!);
  const onOther = height / (corners[other + 2]! - corners[from + 2]!);
  const between = (axis: number, to: number, share: number) =>
    corners[from + axis]! + (corners[to + axis]! - corners[from + axis]!) * share;
  const [x1, y1] = [between(0, one, onOne), between(1, one, onOne)];
  const [x2, y2] = [between(0, other, onOther), between(1, other, onOther)];
  const share = (y - y1) / (y2 - y1) || 0;
  return x1 + (x2 - x1) * Math.min(Math.max(share, 0), 1);
}

class NearestPoint {
  readonly #tree: TriangleTree;
  /** Nodes still to be looked at, and the squares of their distances. */
  readonly #open = new Int32Array(64);
  readonly #squares = new Float64Array(64);
  /** Mostly the next sample's nearest triangle too, or near it: the rest of the tree is then left out at once. */
  #nearest = 0;
  #square = Infinity;

  constructor(tree: TriangleTree) {
    this.#tree = tree;
  }

  distance(x: number, y: number, z: number): number {
    const { boxes, leaves, corners } = this.#tree;
    const count = corners.length / 9;
    const open = this.#open;
    const squares = this.#squares;
    this.#square = Infinity;
    this.#look(this.#nearest, x, y, z);
    let depth = 0;
    open[depth] = 0;
    squares[depth++] = 0;
    while (depth > 0) {
      const node = open[--depth]!;
      if (squares[depth]! >= this.#square) continue;
      if (node < leaves - 1) {
        const one = 2 * node + 1;
        const toOne = squareToBox(boxes, one, x, y, z);
        const toOther = squareToBox(boxes, one + 1, x, y, z);
        const nearer = toOne < toOther ? one : one + 1;
        const far = toOne < toOther ? toOther : toOne;
        if (far < this.#square) {
          open[depth] = 2 * one + 1 - nearer;
          squares[depth++] = far;
        }
        open[depth] = nearer;
        squares[depth++] = toOne < toOther ? toOne : toOther;
        continue;
      }
      const leaf = node - (leaves - 1);
      const end = firstOf(leaf + 1, leaves, count);
      for (let triangle = firstOf(leaf, leaves, count); triangle < end; triangle++) {
        this.#look(triangle, x, y, z);
      }
    }
    return Math.sqrt(this.#square);
  }

  /** Keeps the triangle's nearest point if it is nearer than all before. */
  #look(triangle: number, x: number, y: number, z: number): void {
    const { corners } = this.#tree;
    const a = 9 * triangle;
    const ax = corners[a]!;
    const ay = corners[a + 1]!;
    const az = corners[a + 2]!;
    const abX = corners[a + 3]! - ax;
    const abY = corners[a + 4]! - ay;
    const abZ = corners[a + 5]! - az;
    const acX = corners[a + 6]! - ax;
    const acY = corners[a + 7]! - ay;
    const acZ = corners[a + 8]! - az;
    const px = x - ax;
    const py = y - ay;
    const pz = z - az;

    // How far along both sides the nearest point lies
    let v = 0;
    let w = 0;
    const d1 = abX * px + abY * py + abZ * pz;
    const d2 = acX * px + acY * py + acZ * pz;
    const abAc = abX * acX + abY * acY + abZ * acZ;
    const d3 = d1 - (abX * abX + abY * abY + abZ * abZ);
    const d4 = d2 - abAc;
    const d5 = d1 - abAc;
    const d6 = d2 - (acX * acX + acY * acY + acZ * acZ);
    const va = d3 * d6 - d5 * d4;
    const vb = d5 * d2 - d1 * d6;
    const vc = d1 * d4 - d3 * d2;
    if (d1 <= 0 && d2 <= 0) {
      // the first corner
    } else if (d3 >= 0 && d4 <= d3) {
      v = 1;
    } else if (d6 >= 0 && d5 <= d6) {
      w = 1;
    } else if (vc <= 0 && d1 >= 0 && d3 <= 0) {
      v = d1 / (d1 - d3);
    } else if (vb <= 0 && d2 >= 0 && d6 <= 0) {
      w = d2 / (d2 - d6);
    } else if (va <= 0 && d4 >= d3 && d5 >= d6) {
      w = (d4 - d3) / (d4 - d3 + (d5 - d6));
      v = 1 - w;
    } else {
      v = vb / (va + vb + vc);
      w = vc / (va + vb + vc);
    }

    const dx = px - v * abX - w * acX;
    const dy = py - v * abY - w * acY;
    const dz = pz - v * abZ - w * acZ;
    const square = dx * dx + dy * dy + dz * dz;
    if (!(square < this.#square)) return;
    this.#nearest = triangle;
    this.#square = square;
  }
}

function squareToBox(boxes: Float64Array, node: number, x: number, y: number, z: number): number {
  const at = 6 * node;
  const dx = outsideOf(boxes[at]!, boxes[at + 3]!, x);
  const dy = outsideOf(boxes[at + 1]!, boxes[at + 4]!, y);
  const dz = outsideOf(boxes[at + 2]!, boxes[at + 5]!, z);
  return dx * dx + dy * dy + dz * dz;
}

function outsideOf(min: number, max: number, value: number): number {
  return value < min ? min - value : value > max ? value - max : 0;
}
