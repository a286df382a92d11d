import { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _typeName } from '../values/text.ts';
import { Face } from './face.ts';
import { ShapeList } from './shape-list.ts';
import { Shape } from './shape.ts';

/** The plane that a plane, a placement, a flat face, a sketch or a list of one of them stands for. */
export function _asPlane(target: unknown): Plane {
  if (target instanceof Plane) return target;
  if (target instanceof Location) return target.plane;
  if (target instanceof ShapeList) return _asPlane(target.one());
  if (target instanceof Face) return target.plane;
  if (target instanceof Shape && target._isBody() && 'plane' in target) {
    return target.plane as Plane;
  }
  throw new TypeError(`cannot use ${_typeName(target)} as a plane`);
}
