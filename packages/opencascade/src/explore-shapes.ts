import type { TopAbs_ShapeEnum, TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from './instance.ts';

/** Each part is only lent. Those that belong to an owner can be left out. */
export function* exploreShapes(
  oc: Bindings,
  shape: TopoDS_Shape,
  kind: TopAbs_ShapeEnum,
  owner: TopAbs_ShapeEnum = 'TopAbs_SHAPE',
): Generator<TopoDS_Shape> {
  using explorer = new oc.TopExp_Explorer(shape, kind, owner);
  for (; explorer.More(); explorer.Next()) {
    using part = explorer.Current();
    yield part;
  }
}
