import { attachMethods } from './attach-methods.ts';
import { Location } from './location.ts';
import { type PointLike, Vector, _direction, _vec } from './vector.ts';

/** A plane with a frame of its own: drawings lie in its x and y, and z is its normal. */
export class Plane {
  static readonly XY: Plane = new Plane([0, 0, 0]);
  /** The plane that one sees from the front: x runs right, y up, and the normal towards the viewer, along −Y. */
  static readonly XZ: Plane = new Plane([0, 0, 0], [1, 0, 0], [0, -1, 0]);
  static readonly front: Plane = Plane.XZ;

  readonly origin: Vector;
  readonly xDir: Vector;
  readonly yDir: Vector;
  readonly zDir: Vector;

  /** Without an x direction the plane takes a level one. One that isn't square to the normal is made so. */
  constructor(origin: PointLike, xDir?: PointLike | null, normal: PointLike = [0, 0, 1]) {
    this.origin = _vec(origin);
    this.zDir = _direction(normal, 'Plane');
    const across = xDir ? squareTo(this.zDir, _direction(xDir, 'Plane')) : levelIn(this.zDir);
    if (across.length < 1e-12) throw new RangeError('Plane: the x direction runs along the normal');
    this.xDir = across.normalized();
    this.yDir = this.zDir.cross(this.xDir).normalized();
  }

  /** The point in the plane's own coordinates: z is the height above it. */
  toLocal(point: PointLike): Vector {
    const offset = _vec(point).sub(this.origin);
    return new Vector(offset.dot(this.xDir), offset.dot(this.yDir), offset.dot(this.zDir));
  }

  fromLocal(point: PointLike): Vector {
    const { x, y, z } = _vec(point);
    return this.origin.add(this.xDir.mul(x)).add(this.yDir.mul(y)).add(this.zDir.mul(z));
  }

  /** The height above the plane, positive on the side that the normal points to. */
  distanceTo(point: PointLike): number {
    return _vec(point).sub(this.origin).dot(this.zDir);
  }

  /** The nearest point of the plane. */
  project(point: PointLike): Vector {
    return _vec(point).sub(this.zDir.mul(this.distanceTo(point)));
  }

  /** The plane moved along its normal. */
  offset(distance: number): Plane {
    return new Plane(this.origin.add(this.zDir.mul(distance)), this.xDir, this.zDir);
  }

  /** The same plane seen from behind, with the same x direction. */
  flipped(): Plane {
    return new Plane(this.origin, this.xDir, this.zDir.neg());
  }

  /** Whether both are the same plane, whatever their origins and directions in it. */
  isCoplanar(other: Plane, tolerance = 1e-6): boolean {
    return this.zDir.isParallel(other.zDir) && Math.abs(this.distanceTo(other.origin)) <= tolerance;
  }

  /** Places onto this plane what was made on the XY plane. */
  get location(): Location {
    const columns = [this.xDir, this.yDir, this.zDir, this.origin].map((one) => one.toArray());
    const rows = [0, 1, 2].flatMap((row) => columns.map((column) => column[row]!));
    return new Location([...rows, 0, 0, 0, 1]);
  }
}

declare module './location.ts' {
  interface Location {
    /** What it makes of the XY plane. */
    readonly plane: Plane;
  }
}

attachMethods(Location, {
  get plane() {
    const xDir = this.rotateVector([1, 0, 0]);
    return new Plane(this.position, xDir, xDir.cross(this.rotateVector([0, 1, 0])));
  },
});

function squareTo(normal: Vector, direction: Vector): Vector {
  return direction.sub(normal.mul(direction.dot(normal)));
}

function levelIn(normal: Vector): Vector {
  return normal.isParallel([0, 0, 1])
    ? squareTo(normal, new Vector(1, 0, 0))
    : new Vector(0, 0, 1).cross(normal);
}
