/*
 * Keeps an axis-aligned box as its lowest and highest corner and derives size, centre and diagonal
 * from them on each access. Boxes grow by union, which returns a new box, and point sets are
 * gathered that way one point at a time. Containment and the separation test compare axis by axis.
 */
import { TOLERANCE } from './records.ts';
import { _fmtPoint } from './text.ts';
import { type PointLike, Vector, _vec } from './vector.ts';

/** A box along the axes. */
export class BoundBox {
  readonly min: Vector;
  readonly max: Vector;

  /**
   * The corners are not sorted, so min must not exceed max on any axis.
   */
  constructor(min: PointLike, max: PointLike) {
    this.min = _vec(min);
    this.max = _vec(max);
  }

  /** The smallest box that holds the points. */
  static ofPoints(points: Iterable<PointLike>): BoundBox {
    let box: BoundBox | undefined;
    for (const point of points) {
      // A single point is a box of size zero, so the first one needs no special start value.
      const around = new BoundBox(point, point);
      box = box?.union(around) ?? around;
    }
    if (!box) throw new RangeError('a bounding box of no points');
    return box;
  }

  get size(): Vector {
    return this.max.sub(this.min);
  }

  get center(): Vector {
    return this.min.add(this.max).mul(0.5);
  }

  get diagonal(): number {
    return this.size.length;
  }

  union(other: BoundBox): BoundBox {
    return new BoundBox(
      eachAxis(Math.min, this.min, other.min),
      eachAxis(Math.max, this.max, other.max),
    );
  }

  /** The sides count as inside. */
  contains(point: PointLike, tolerance = TOLERANCE): boolean {
    const { x, y, z } = _vec(point);
    const { min, max } = this;
    return (
      min.x - tolerance <= x &&
      min.y - tolerance <= y &&
      min.z - tolerance <= z &&
      x <= max.x + tolerance &&
      y <= max.y + tolerance &&
      z <= max.z + tolerance
    );
  }

  /**
   * Lets a box be destructured as its two corners, lowest first.
   */
  *[Symbol.iterator](): Generator<Vector, void> {
    yield this.min;
    yield this.max;
  }

  toString(): string {
    return `BoundBox(min=${_fmtPoint(this.min)}, max=${_fmtPoint(this.max)})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

function eachAxis(choose: (a: number, b: number) => number, a: Vector, b: Vector): Vector {
  return new Vector(choose(a.x, b.x), choose(a.y, b.y), choose(a.z, b.z));
}

/** Whether two boxes lie apart by more than `margin` along some axis, so that nothing in them can meet. */
export function _disjoint(a: BoundBox, b: BoundBox, margin = 0): boolean {
  // The comparison is strict: with a margin of 0.5, a high side at 1 and a low side at 1.5 do not
  // count as apart, nor do touching boxes at margin 0.
  const isBelow = (low: Vector, high: Vector) =>
    low.x + margin < high.x || low.y + margin < high.y || low.z + margin < high.z;
  return isBelow(a.max, b.min) || isBelow(b.max, a.min);
}
