import type { Direction, Point, Shape3D } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';
import { warnOfModel } from './warnings.ts';

type Rotate = (this: Shape3D, angle: number, place?: Point | string, axis?: Direction) => unknown;

/** Warns where the axis stands in the place of the point that it goes through. The library then turns the part around z. */
export function warnOfMisplacedAxes({ _3DShape }: ReplicadLibrary): void {
  const rotate = _3DShape.prototype.rotate as Rotate;
  Object.assign(_3DShape.prototype, {
    rotate(this: Shape3D, ...[angle, place, ...axis]: Parameters<Rotate>) {
      const asked = typeof place === 'string' && place.toUpperCase();
      if (asked && asked !== 'Z') {
        warnOfModel(
          `rotate(${angle}, '${place}') turns the part around z. ` +
            `The axis comes third: rotate(${angle}, [0, 0, 0], '${asked}').`,
        );
      }
      return rotate.call(this, angle, place, ...axis);
    },
  });
}
