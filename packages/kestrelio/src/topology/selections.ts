import { KernelError } from '../kernel/errors.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { attachMethods } from '../values/attach-methods.ts';
import type { Axis } from '../values/axis.ts';
import { type PointLike, _direction } from '../values/vector.ts';
import { Edge } from './edge.ts';
import { Face } from './face.ts';
import { _normalRange } from './normal-range.ts';
import type { Placeable } from './placeable.ts';
import { ShapeList } from './shape-list.ts';
import type { Shape } from './shape.ts';
import { _shellsOf } from './shells.ts';
import { _historyTags, _itemTags } from './tags.ts';

declare module './shape-list.ts' {
  interface ShapeList<Member extends Placeable = Shape> {
    /** The faces that lie in a plane. */
    planar(): ShapeList<Face>;
    /** The edges that are circles or arcs of them, such as the holes in a drawing view. */
    circles(): ShapeList<Edge>;
    /** The faces between two cells of a merged part. */
    readonly shared: ShapeList<Face>;
    /** The faces that look in a direction all over, to within `maxAngle` degrees. */
    facing(direction: PointLike | Axis, maxAngle?: number): ShapeList<Face>;
    /** The faces and edges that come from given ones, or from given bodies, of earlier versions. */
    derivedFrom(...shapes: readonly unknown[]): ShapeList<Member>;
    /** The faces and edges that none of the given bodies, faces and edges had a part of. */
    newSince(...shapes: readonly unknown[]): ShapeList<Member>;
  }
}

attachMethods(ShapeList<Shape>, {
  planar() {
    return facesAmong(this).filter((face) => face.isPlanar);
  },

  circles() {
    return this.filter((shape) => shape instanceof Edge).filter(
      (edge) => edge.geomType === 'circle',
    );
  },

  get shared() {
    return facesAmong(this).filter((face) => _shellsOf(face._owner)[1][face._f.index]!.length > 1);
  },

  facing(direction, maxAngle = 0.001) {
    const wanted = _direction(direction, 'facing');
    return facesAmong(this).filter((face) => {
      try {
        if (face.geomType === 'plane') return face.normalAt().angleTo(wanted) <= maxAngle;
        if (face.normalAt(face.interiorPoint()).angleTo(wanted) > maxAngle) return false;
        const [lowest] = _normalRange(face, wanted);
        return (Math.acos(lowest) * 180) / Math.PI <= maxAngle;
      } catch (error) {
        if (_isCrash(error)) throw _crashOf(error);
        if (error instanceof KernelError || error instanceof RangeError) return false;
        throw error;
      }
    });
  },

  derivedFrom(...shapes) {
    const old = _historyTags(shapes, 'derivedFrom');
    return tagged(this, 'derivedFrom', (tags) => !tags.isDisjointFrom(old));
  },

  newSince(...shapes) {
    const old = _historyTags(shapes, 'newSince');
    return tagged(this, 'newSince', (tags) => tags.isDisjointFrom(old));
  },
});

function facesAmong(shapes: ShapeList): ShapeList<Face> {
  return shapes.filter((shape) => shape instanceof Face);
}

function tagged(shapes: ShapeList, what: string, test: (tags: ReadonlySet<string>) => boolean) {
  const tags = _itemTags([...shapes], what);
  return shapes.filter((_, index) => test(tags[index]!));
}
