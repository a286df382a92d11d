import { Location } from '../values/location.ts';
import type { BoundBox } from '../values/box.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { Axis } from '../values/axis.ts';
import { _formatG, _typeName } from '../values/text.ts';
import type { Matrix } from '../values/matrices.ts';

/** Whatever can be moved, turned, mirrored and scaled. Each returns a new one. */
export abstract class Placeable {
  abstract bbox(): BoundBox;
  /** A copy moved by a 4 × 4 matrix of 16 numbers, row by row. */
  abstract _transformed(matrix: Matrix): this;

  moved(location: Location): this {
    if (location instanceof Location) return this._transformed(location._m);
    throw new TypeError(
      `moved takes a Location such as Pos(1, 2, 3), not a ${_typeName(location)}; translate takes a point`,
    );
  }

  translate(by: PointLike): this {
    return this.moved(new Location(_vec(by)));
  }

  /** Turns it about an axis by degrees, counterclockwise seen from the axis' tip. */
  rotate(axis: Axis, degrees: number): this {
    return this.moved(Location.about(axis, degrees));
  }

  /** Mirrors it across a plane. */
  mirror(plane: Plane): this {
    if (!(plane instanceof Plane)) {
      throw new TypeError(`mirror takes a plane such as Plane.XZ, not ${_typeName(plane)}`);
    }
    const { origin, zDir } = plane;
    const n = zDir.toArray();
    const shift = 2 * origin.dot(zDir);
    const row = (axis: 0 | 1 | 2) => [
      ...n.map((part, column) => Number(axis === column) - 2 * n[axis] * part),
      shift * n[axis],
    ];
    return this._transformed([...row(0), ...row(1), ...row(2), 0, 0, 0, 1]);
  }

  /** Scales it about `center`, by one factor or by one for each axis. */
  scale(factor: number | PointLike, center: PointLike = new Vector()): this {
    return this._transformed(_scaling(factor, center));
  }

  /** Places what was drawn on the XY plane onto another one. */
  on(plane: Plane): this {
    return this.moved(plane.location);
  }
}

/** The matrix of a scale about `center`. A negative factor mirrors. */
export function _scaling(factor: number | PointLike, center: PointLike = new Vector()): Matrix {
  const factors = typeof factor === 'number' ? [factor, factor, factor] : _vec(factor).toArray();
  if (!factors.every((one) => Number.isFinite(one) && one !== 0)) {
    const given =
      typeof factor === 'number'
        ? _formatG(factor)
        : `[${factors.map((one) => _formatG(one)).join(', ')}]`;
    throw new RangeError(`scale: every factor must be finite and not zero (got ${given})`);
  }
  const [x, y, z] = factors as [number, number, number];
  const c = _vec(center);
  return [x, 0, 0, c.x - x * c.x, 0, y, 0, c.y - y * c.y, 0, 0, z, c.z - z * c.z, 0, 0, 0, 1];
}
