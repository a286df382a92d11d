import type { TopAbs_ShapeEnum, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from './instance.ts';

/** Each part is only lent. */
export function* exploreShapes(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  kind: TopAbs_ShapeEnum,
): Generator<TopoDS_Shape> {
  using explorer = new oc.TopExp_Explorer(shape, kind);
  for (; explorer.More(); explorer.Next()) {
    using part = explorer.Current();
    yield part;
  }
}
