import type { BrepId } from '@zorlen/nurbs-kernel';
import type { BodyAttributes } from '../topology/body.ts';
import type { BrepHandle } from '../kernel/handles.ts';
import { Shell } from './shell.ts';
import type { Shape } from '../topology/shape.ts';
import type { Axis } from '../values/axis.ts';
import type { Location } from '../values/location.ts';
import { _mirrorPlane } from './mirror-plane.ts';
import { type Matrix, determinantOf, mapDirection, mapPoint } from '../values/matrices.ts';
import { Plane } from '../values/plane.ts';
import { _vec } from '../values/vector.ts';

export interface SketchAttributes extends BodyAttributes {
  plane?: Plane;
}

/** A flat region. */
export class Sketch extends Shell {
  /** The plane that it lies in; its normal tells the side that the sketch faces. */
  readonly plane: Plane;

  constructor(body: BrepId | BrepHandle, { plane = Plane.XY, ...rest }: SketchAttributes = {}) {
    super(body, rest);
    this.plane = plane;
  }

  /** A sketch over a kernel body, which it takes over. */
  static override _wrap(body: BrepId | BrepHandle, attributes?: SketchAttributes): Sketch {
    return new Sketch(body, attributes);
  }

  override _like(body: BrepId | BrepHandle, attributes?: SketchAttributes): this {
    const { name, color, plane } = this;
    return Sketch._wrap(body, { name, color, plane, ...attributes }) as this;
  }

  override _sketchPlane(): Plane {
    return this.plane;
  }

  override _transformed(matrix: Matrix): this {
    const { origin, xDir, yDir } = this.plane;
    const [x, y] = [xDir, yDir].map((axis) => _vec(mapDirection(matrix, axis.toArray())));
    const normal = x!.cross(y!);
    // A mirror carries the front along, which a cross product doesn't follow.
    const front = determinantOf(matrix) < 0 ? normal.neg() : normal;
    const plane = new Plane(mapPoint(matrix, origin.toArray()), x!, front);
    return this._like(super._transformed(matrix)._h, { plane });
  }

  override flipped(): this {
    return this._like(super.flipped()._h, { plane: this.plane.flipped() });
  }

  /** Mirrors it across a plane, or within its own plane across an axis, and then it faces the same way. */
  override mirror(about: Plane | Axis | Location | Shape): this {
    return super.mirror(_mirrorPlane(this, about));
  }
}
