import { combineSolids, type OpenCascadeInstance } from '@zorlen/opencascade';
import type {
  AnyShape,
  Compound,
  Plane,
  PlaneName,
  PlaneSide,
  PlaneSplitResult,
  Shape3D,
  Solid,
} from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets planes cut blocks off. The library cuts with endless half-spaces: where a plane almost follows a curved face, that
 * gives the whole solid, nothing, or edges that are off by a tenth of a millimetre.
 */
export function cutWithBlocks(library: ReplicadLibrary): void {
  const { _3DShape, Shape } = library;
  const cutPlane = (
    shape: AnyShape,
    plane: Plane | PlaneName = 'XY',
    offset = 0,
    keep: PlaneSide = 'positive',
  ): Solid | Compound | null => {
    const oc = library.getOC() as OpenCascadeInstance;
    const block = createBlock(library, shape, plane, offset, keep === 'positive' ? -1 : 1);
    using rest = combineSolids(oc, 'cut', shape.wrapped, [block.wrapped]);
    const { solids } = library.cast(rest.shape);
    if (solids.length < 2) return solids[0] ?? null;
    return library.makeCompound(solids) as Compound;
  };

  Object.assign(_3DShape.prototype, {
    cutPlane(this: Shape3D, ...cut: [(Plane | PlaneName)?, number?, PlaneSide?]) {
      return cutPlane(this, ...cut);
    },
  });
  Object.assign(Shape.prototype, {
    split(
      this: AnyShape,
      plane?: Plane | PlaneName,
      offset?: number,
    ): PlaneSplitResult<Solid | Compound> {
      const [positive, negative] = (['positive', 'negative'] as const).map((side) =>
        cutPlane(this, plane, offset, side),
      );
      return { positive: positive!, negative: negative!, on: null }; // a solid has two sides
    },
  });
}

/** A block on one side of a plane, so large that nothing of the shape there is left out. */
function createBlock(
  library: ReplicadLibrary,
  { wrapped: shape }: AnyShape,
  plane: Plane | PlaneName,
  offset: number,
  side: number,
): Shape3D {
  const oc = library.getOC() as OpenCascadeInstance;
  const { origin, xDir, zDir } = typeof plane === 'string' ? library.makePlane(plane) : plane;
  const start = origin.add(zDir.multiply(offset));
  using around = new oc.Bnd_Box();
  oc.BRepBndLib.Add(shape, around, false);
  const away = around.IsVoid() ? 0 : around.Distance(new oc.Bnd_Box(start.toPnt(), start.toPnt()));
  const reach = away + 2 * Math.sqrt(around.SquareExtent()) + 1;
  return library
    .drawRectangle(2 * reach, 2 * reach)
    .sketchOnPlane(new library.Plane(start, xDir, zDir.multiply(side)))
    .extrude(reach) as Shape3D;
}
