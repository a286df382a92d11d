import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { sew } from '../bodies/sew.ts';
import type { Curve } from '../curves/data.ts';

/** The sheet that a chain of curves sweeps. `sweep` gives what a shape sweeps, which is taken over. */
export function sweptSheet(
  oc: OpenCascadeInstance,
  curves: readonly Curve[],
  sweep: (shape: TopoDS_Shape) => TopoDS_Shape,
): Body {
  using stack = new DisposableStack();
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  const chain = owned(placeEdges(oc, curves));
  const faces = owned(createBody(oc, sweep(chain.shape)));
  return sew(oc, faces).body;
}
