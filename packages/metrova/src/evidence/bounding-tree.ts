/*
 * Sorts the triangles of a mesh into a binary tree of boxes and uses it to find distances from a
 * point or from another tree. The constructor copies the corners and builds the tree, after which
 * nothing changes. A node stores only its box: its triangles are a range of a shared order, which
 * each walk works out again by halving. Building and walking must therefore split ranges in the
 * same way. The winding number is the exception, as it needs every triangle and passes the tree
 * by.
 */
import { pointTriangleDistanceSquared } from './point-triangle-distance.ts';
import { triangleDistance, type Triangle } from './triangle-distance.ts';
import { pointAt, type Triangles } from './triangles.ts';
import type { Vector } from './vectors.ts';

/**
 * Ranges up to this size are compared triangle by triangle. It must be at least 1: a range of one
 * triangle would halve into nothing and itself, without end.
 */
const LEAF_TRIANGLES = 4;

/** Finds the triangles near a place without looking at all of them. */
export class BoundingTree {
  readonly #triangles: Triangles;
  /**
   * Triangle numbers, arranged so that the triangles of each node stand side by side.
   */
  readonly #order: Uint32Array;
  /** Six numbers for each node: the lowest corner of its box, then the highest. */
  readonly #boxes: Float64Array;
  /**
   * Stays in the mesh's own order, so a position in a node's range must go through #order first.
   */
  readonly #corners: Float64Array; // nine numbers for each triangle

  constructor(triangles: Triangles) {
    const count = triangles.corners.length / 3;
    this.#triangles = triangles;
    this.#corners = new Float64Array(count * 9);
    // Corner 4 of the list is the second one of triangle 1, and its coordinates go to places 12 to
    // 14.
    for (const [at, corner] of triangles.corners.entries()) {
      this.#corners.set(triangles.points.subarray(corner * 3, corner * 3 + 3), at * 3);
    }
    this.#order = Uint32Array.from({ length: count }, (_, triangle) => triangle);
    // Node n has the children 2n + 1 and 2n + 2, and halves its triangles between them.
    this.#boxes = new Float64Array(6 * 2 ** (Math.ceil(Math.log2(Math.max(count, 1))) + 1));
    // Comes last, since it reads the corners and rearranges the order while it fills the boxes.
    // Five triangles give a root with leaves of two and three.
    this.#build(0, 0, count);
  }

  /** How far a point is from the surface. Any distance up to `enough` will do for all that are shorter. */
  distanceTo(point: Vector, enough = 0): number {
    // Stays Infinity for a mesh without triangles, whose box is infinitely far from everything.
    let nearest = Infinity;
    const [x, y, z] = point;
    const visit = (node: number, start: number, end: number): void => {
      // No triangle is nearer than the box around it, so a box at least as far as the best find
      // can be skipped. The point serves as a box without size.
      if (nearest <= enough || this.#boxDistance(node, point, point) >= nearest) return;
      if (end - start <= LEAF_TRIANGLES) {
        for (let at = start; at < end; at += 1) {
          const first = this.#order[at]! * 9;
          const squared = pointTriangleDistanceSquared(x, y, z, this.#corners, first);
          nearest = Math.min(nearest, Math.sqrt(squared));
        }
        return;
      }
      const middle = (start + end) >> 1;
      const [left, right] = [node * 2 + 1, node * 2 + 2];
      // The nearer half goes first, because a short distance found early lets the other half be
      // skipped.
      if (this.#boxDistance(left, point, point) <= this.#boxDistance(right, point, point)) {
        visit(left, start, middle);
        visit(right, middle, end);
      } else {
        visit(right, middle, end);
        visit(left, start, middle);
      }
    };
    visit(0, 0, this.#order.length);
    return nearest;
  }

  /** How far two surfaces are apart; 0 where they touch or cross. */
  distanceBetween(other: BoundingTree): number {
    // Only surfaces count: a small closed surface inside a larger one gets the gap between them,
    // not 0.
    let nearest = Infinity;
    type Range = readonly [node: number, start: number, end: number];
    const halves = ([node, start, end]: Range): readonly Range[] => {
      const middle = (start + end) >> 1;
      return [
        [node * 2 + 1, start, middle],
        [node * 2 + 2, middle, end],
      ];
    };
    // Only the first three numbers are read as the low corner, so the whole box can stand for it.
    const gap = ([node]: Range, [otherNode]: Range) => {
      const box = other.#boxes.subarray(otherNode * 6, otherNode * 6 + 6);
      return this.#boxDistance(node, box, box.subarray(3));
    };
    const visit = (own: Range, others: Range): void => {
      if (nearest === 0 || gap(own, others) >= nearest) return;
      const [ownCount, otherCount] = [own[2] - own[1], others[2] - others[1]];
      if (ownCount <= LEAF_TRIANGLES && otherCount <= LEAF_TRIANGLES) {
        for (let at = own[1]; at < own[2]; at += 1) {
          for (let otherAt = others[1]; otherAt < others[2]; otherAt += 1) {
            const distance = triangleDistance(this.#triangleAt(at), other.#triangleAt(otherAt));
            nearest = Math.min(nearest, distance);
          }
        }
        return;
      }
      // Halves the range with more triangles, which is sure to have more than a leaf holds. So no
      // leaf is ever split, and the children's boxes exist. With 10 against 6, the 10 become 5 and
      // 5.
      const pairs: readonly (readonly [Range, Range])[] =
        ownCount >= otherCount
          ? halves(own).map((half) => [half, others] as const)
          : halves(others).map((half) => [own, half] as const);
      const [first, second] = pairs as [(typeof pairs)[0], (typeof pairs)[0]];
      const isFirstNearer = gap(...first) <= gap(...second);
      visit(...(isFirstNearer ? first : second));
      visit(...(isFirstNearer ? second : first));
    };
    visit([0, 0, this.#order.length], [0, 0, other.#order.length]);
    return nearest;
  }

  /** How often the surface winds around a point: about 1 inside, 0 outside, and a half on the surface. */
  windingAround(point: Vector): number {
    const corners = this.#corners;
    // Adds up the signed solid angles under which the point sees the triangles. From the centre of
    // a cube of twelve triangles each takes a third of pi, together 4 pi, which gives 1.
    let solidAngle = 0;
    for (let at = 0; at < corners.length; at += 9) {
      const ax = corners[at]! - point[0];
      const ay = corners[at + 1]! - point[1];
      const az = corners[at + 2]! - point[2];
      const bx = corners[at + 3]! - point[0];
      const by = corners[at + 4]! - point[1];
      const bz = corners[at + 5]! - point[2];
      const cx = corners[at + 6]! - point[0];
      const cy = corners[at + 7]! - point[1];
      const cz = corners[at + 8]! - point[2];
      const a = Math.sqrt(ax * ax + ay * ay + az * az);
      const b = Math.sqrt(bx * bx + by * by + bz * bz);
      const c = Math.sqrt(cx * cx + cy * cy + cz * cz);
      // The triple product of the three corners, seen from the point. Its sign follows the order
      // of the corners, so a mesh turned inside out counts negative.
      const volume = ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
      const divisor =
        a * b * c +
        (ax * bx + ay * by + az * bz) * c +
        (bx * cx + by * cy + bz * cz) * a +
        (cx * ax + cy * ay + cz * az) * b;
      // The atan2 gives half the angle and stays right where the divisor is negative, for angles
      // beyond pi. It also gives 0, not NaN, when the point is a corner.
      solidAngle += 2 * Math.atan2(volume, divisor);
    }
    return solidAngle / (4 * Math.PI);
  }

  /**
   * Takes a position in #order, not a triangle number.
   */
  #triangleAt(at: number): Triangle {
    const { corners } = this.#triangles;
    const first = this.#order[at]! * 3;
    return [0, 1, 2].map((corner) => pointAt(this.#triangles, corners[first + corner]!)) as never;
  }

  /** The distance between a node's box and the box from `low` to `high`. */
  #boxDistance(node: number, low: ArrayLike<number>, high: ArrayLike<number>): number {
    let sum = 0;
    for (let axis = 0; axis < 3; axis += 1) {
      const below = this.#boxes[node * 6 + axis]! - high[axis]!;
      const above = low[axis]! - this.#boxes[node * 6 + 3 + axis]!;
      // At most one of the two is positive, and neither where the boxes overlap on this axis. For
      // 0 to 2 against 5 to 6 they are -6 and 3, so the gap is 3.
      const gap = Math.max(below, above, 0);
      sum += gap * gap;
    }
    return Math.sqrt(sum);
  }

  #build(node: number, start: number, end: number): void {
    const box = this.#boxes.subarray(node * 6, node * 6 + 6);
    // An inside-out box, which the first corner replaces in both directions.
    box.fill(Infinity, 0, 3).fill(-Infinity, 3);
    for (let at = start; at < end; at += 1) {
      const first = this.#order[at]! * 9;
      for (let number = 0; number < 9; number += 1) {
        const value = this.#corners[first + number]!;
        const axis = number % 3;
        if (value < box[axis]!) box[axis] = value;
        if (value > box[axis + 3]!) box[axis + 3] = value;
      }
    }
    if (end - start <= LEAF_TRIANGLES) return;
    const lengths = [0, 1, 2].map((axis) => box[axis + 3]! - box[axis]!);
    const longest = lengths.indexOf(Math.max(...lengths));
    // Three times the triangle's centre on the longest axis. Only the order matters, so nothing is
    // divided.
    const place = (triangle: number) => {
      const at = triangle * 9 + longest;
      return this.#corners[at]! + this.#corners[at + 3]! + this.#corners[at + 6]!;
    };
    // The subarray is a view, so this sorts #order itself, within this node's range. It must
    // happen before the children take their boxes from the halves.
    this.#order.subarray(start, end).sort((one, other) => place(one) - place(other));
    const middle = (start + end) >> 1;
    this.#build(node * 2 + 1, start, middle);
    this.#build(node * 2 + 2, middle, end);
  }
}
