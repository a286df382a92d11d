import type { Plane } from '../values/plane.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { type Complex, cx, fmt } from './complex.ts';

/** Carries points between space and the coordinates of a plane. Left and right are those seen from the tip of its normal. */
export class Frame {
  readonly plane: Plane;

  constructor(plane: Plane) {
    this.plane = plane;
  }

  local(v: PointLike): Complex {
    const { x, y } = this.plane.toLocal(v);
    return cx(x, y);
  }

  /** How far a point lies above the plane. */
  height(v: PointLike): number {
    return this.plane.toLocal(v).z;
  }

  world(z: Complex): Vector {
    return this.plane.fromLocal([z.re, z.im, 0]);
  }

  direction(v: PointLike): Complex {
    const direction = _vec(v);
    return cx(direction.dot(this.plane.xDir), direction.dot(this.plane.yDir));
  }

  /** A point of the plane in messages, in the world's coordinates. */
  fp(z: Complex): string {
    const point = this.world(z).toArray();
    const shown = Math.abs(point[2]) < 1e-9 ? point.slice(0, 2) : point;
    return `(${shown.map(fmt).join(', ')})`;
  }
}
