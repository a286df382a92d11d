import type { TopoDS_Compound, TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from './instance.ts';

/** Shapes side by side, which stay what they are. The caller owns what it gives. */
export function makeCompound(oc: Bindings, shapes: Iterable<TopoDS_Shape>): TopoDS_Compound {
  using builder = new oc.TopoDS_Builder();
  const compound = new oc.TopoDS_Compound();
  builder.MakeCompound(compound);
  for (const shape of shapes) builder.Add(compound, shape);
  return compound;
}
