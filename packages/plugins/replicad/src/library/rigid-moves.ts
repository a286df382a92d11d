import type { Direction, Point, Shape3D, Transformation } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets solids that were moved or turned keep their geometry, so that all copies of a solid are meshed and exported as
 * one. The library itself copies the geometry each time.
 */
export function shareMovedGeometry(library: ReplicadLibrary): void {
  const { _3DShape, Transformation, cast, getOC } = library;

  /** Like all operations of the library, this one takes its shape for the result. */
  function move(shape: Shape3D, step: Transformation): Shape3D {
    const oc = getOC();
    using before = shape.wrapped.Location();
    using placement = before.Transformation();
    placement.PreMultiply(step.wrapped); // one location in place of a chain that grows with each move
    using location = new oc.TopLoc_Location(placement);
    using placed = shape.wrapped.Located(location);
    step.delete();
    const moved = cast(placed) as Shape3D;
    shape.delete();
    return moved;
  }

  Object.assign(_3DShape.prototype, {
    translate(this: Shape3D, ...distances: [vector: Point]) {
      return move(this, new Transformation().translate(...distances));
    },
    rotate(this: Shape3D, angle: number, position?: Point, direction?: Direction) {
      return move(this, new Transformation().rotate(angle, position, direction));
    },
  });
}
