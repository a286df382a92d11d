import { getOwn } from '@zorlen/core';
import { Plane } from '../values/plane.ts';
import { _reprValue } from '../values/text.ts';
import { type PointLike, Vector, _direction } from '../values/vector.ts';
import type { Triple } from './mesh-cuts.ts';

/** Where a picture is seen from: a side, the direction from the model to the viewer, or a plane that faces the viewer. */
export type PictureView = ViewName | PointLike | Plane;

type ViewName = 'front' | 'back' | 'top' | 'bottom' | 'left' | 'right' | 'iso';

/** The directions from the model to the viewer, and what then runs right. */
const SIDES: Readonly<Record<Exclude<ViewName, 'iso'>, readonly [back: Triple, right: Triple]>> = {
  front: [
    [0, -1, 0],
    [1, 0, 0],
  ],
  back: [
    [0, 1, 0],
    [-1, 0, 0],
  ],
  top: [
    [0, 0, 1],
    [1, 0, 0],
  ],
  bottom: [
    [0, 0, -1],
    [1, 0, 0],
  ],
  left: [
    [-1, 0, 0],
    [0, -1, 0],
  ],
  right: [
    [1, 0, 0],
    [0, 1, 0],
  ],
};

const ISO: Triple = [1, -1, 1];

/** Looks at the model without perspective. All directions are of unit length. */
export class _Camera {
  readonly right: Triple;
  readonly up: Triple;
  /** The direction from the model towards the viewer. */
  readonly back: Triple;
  readonly label: string;

  constructor(right: Vector, back: Vector, label = '') {
    this.right = right.toArray();
    this.up = back.cross(right).toArray();
    this.back = back.toArray();
    this.label = label;
  }

  static of(view: unknown): _Camera {
    if (view instanceof Plane) return new _Camera(view.xDir, view.zDir);
    if (typeof view !== 'string') return looking(_direction(view as PointLike, 'render: view'));
    const name = view.toLowerCase();
    if (name === 'iso') return looking(new Vector(ISO).normalized(), 'ISO');
    const side = getOwn(SIDES, name);
    if (side) return new _Camera(new Vector(side[1]), new Vector(side[0]), name.toUpperCase());
    const names = [...Object.keys(SIDES), 'iso'].join(', ');
    throw new RangeError(
      `render: the views are ${names}, a direction and a plane, got ${_reprValue(view)}`,
    );
  }
}

/** Whether views of this name line up beside each other, as in a drawing. */
export function _isSide(view: unknown): boolean {
  return typeof view === 'string' && Object.hasOwn(SIDES, view.toLowerCase());
}

/** A camera with Z upright. */
function looking(back: Vector, label?: string): _Camera {
  const across = new Vector(0, 0, 1).cross(back);
  return new _Camera(across.length < 1e-9 ? new Vector(1, 0, 0) : across.normalized(), back, label);
}

export const _dot = (a: Triple, b: Triple): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
