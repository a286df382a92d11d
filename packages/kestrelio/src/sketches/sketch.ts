/*
 * Pairs a flat body with the plane it lies in, and hands a plane on to each copy or moved version
 * of the sketch.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import type { BodyAttributes } from '../bodies/body.ts';
import type { BrepHandle } from '../kernel/handles.ts';
import { Shell } from '../sheets/shell.ts';
import { type Matrix, mapDirection, mapPoint } from '../values/matrices.ts';
import { Plane } from '../values/plane.ts';
import { _vec } from '../values/vector.ts';

export interface SketchAttributes extends BodyAttributes {
  plane?: Plane;
}

/** A flat region. */
export class Sketch extends Shell {
  /** The plane that it lies in; its normal tells the side that the sketch faces. */
  readonly plane: Plane;

  /**
   * The plane is taken as given, so a body that lies off XY needs its own plane passed here.
   */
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
    // The given attributes come last and win, so passing only a plane keeps name and colour. A
    // plane passed as undefined wins too and ends up as the constructor's default, XY.
    return Sketch._wrap(body, { name, color, plane, ...attributes }) as this;
  }

  override _sketchPlane(): Plane {
    return this.plane;
  }

  override _transformed(matrix: Matrix): this {
    const { origin, xDir, yDir } = this.plane;
    const [x, y] = [xDir, yDir].map((axis) => _vec(mapDirection(matrix, axis.toArray())));
    const plane = new Plane(mapPoint(matrix, origin.toArray()), x!, x!.cross(y!));
    // Without the new plane, _like would hand on the old one.
    return this._like(super._transformed(matrix)._h, { plane });
  }
}
