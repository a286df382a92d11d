import {
  type Matrix,
  cofactorsOf,
  determinantOf,
  mapDirection,
  mapPoint,
  productOf,
} from './matrices.ts';
import { type Axis, X, Y, Z, _asAxis } from './axis.ts';
import { _rotAxis } from './turns.ts';
import { type PointLike, Vector, _vec } from './vector.ts';

/** Shapes, patterns and whatever else can be placed. */
interface Movable {
  moved(location: Location): this;
}

/** Where something is placed: a shift and a turn, and at times a mirror or a scale. */
export class Location {
  /** 4 × 4, row by row, with the shift in the last column. */
  readonly _m: Matrix;

  /** Takes a shift, or the 16 numbers of a matrix. */
  constructor(placement: PointLike) {
    if (placement instanceof Vector || placement.length !== 16) {
      const { x, y, z } = _vec(placement);
      this._m = [1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, z, 0, 0, 0, 1];
    } else {
      if (!placement.every((entry) => Number.isFinite(entry))) {
        throw new TypeError('Location: a matrix has 16 finite numbers');
      }
      this._m = [...placement];
    }
  }

  /** The turn about an axis, counterclockwise seen from its tip. */
  static about(axis: Axis, degrees: number): Location {
    const { origin } = _asAxis(axis, 'rotate');
    const turn = _rotAxis(axis, degrees);
    return Location.#of(turn, (turned) => origin.sub(turned.rotateVector(origin)));
  }

  /** The location of a linear part of nine numbers, and of the shift that belongs to it. */
  static #of(linear: readonly number[], shiftOf: (unshifted: Location) => Vector): Location {
    const [a, b, c, d, e, f, g, h, i] = linear as [number, ...number[]];
    const matrix = [a, b, c, 0, d, e, f, 0, g, h, i, 0, 0, 0, 0, 1] as number[];
    const { x, y, z } = shiftOf(new Location(matrix));
    return new Location(matrix.with(3, x).with(7, y).with(11, z));
  }

  /** Places a point, a shape or another location: the other one is applied first, then this one. */
  mul(other: Location): Location;
  mul<Shape extends Movable>(shape: Shape): Shape;
  mul(point: PointLike): Vector;
  mul(other: Location | Movable | PointLike): unknown {
    if (other instanceof Location) return new Location(productOf(this._m, other._m));
    if ('moved' in other) return other.moved(this);
    return new Vector(...mapPoint(this._m, _vec(other).toArray()));
  }

  inverse(): Location {
    const determinant = determinantOf(this._m);
    if (!(Math.abs(determinant) > 0))
      throw new RangeError('a location that flattens shapes has no inverse');
    const cofactors = cofactorsOf(this._m);
    const linear = cofactors.map(
      (_, at) => cofactors[(at % 3) * 3 + Math.trunc(at / 3)]! / determinant,
    );
    return Location.#of(linear, (unshifted) => unshifted.rotateVector(this.position).neg());
  }

  /** Where it takes the world's origin. */
  get position(): Vector {
    return new Vector(this._m[3]!, this._m[7]!, this._m[11]!);
  }

  /** Turns a direction, without the shift. */
  rotateVector(direction: PointLike): Vector {
    return new Vector(...mapDirection(this._m, _vec(direction).toArray()));
  }
}

/** The location that shifts by a point, or by two or three numbers. */
export function Pos(x: number, y: number, z?: number): Location;
export function Pos(point: PointLike): Location;
export function Pos(first: number | PointLike, y = 0, z = 0): Location {
  return new Location(typeof first === 'number' ? [first, y, z] : first);
}

/** The location that turns by degrees about X, then about Y, then about Z. */
export function Rot(x = 0, y = 0, z = 0): Location {
  return Location.about(Z, z).mul(Location.about(Y, y)).mul(Location.about(X, x));
}
