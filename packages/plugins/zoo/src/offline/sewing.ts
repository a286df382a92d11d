/*
 * Sews loose faces into one shape and pairs it with a history that asks the same sewing object,
 * which therefore has to outlive the call.
 */
import type { ShapeHistory } from './history.ts';
import type { OpenCascadeInstance, Shape } from './native-types.ts';
import { orientOutward } from './orientation.ts';
import { exploredShapes } from './subshapes.ts';

export interface Sewn {
  readonly shape: Shape;
  readonly history: ShapeHistory;
}

/** Joins faces along the edges on which they touch. A skin that is closed becomes a solid. */
export function sew(oc: OpenCascadeInstance, shapes: readonly Shape[], tolerance: number): Sewn {
  const sewing = new oc.BRepBuilderAPI_Sewing(tolerance, true, true, true, false);
  for (const shape of shapes) sewing.Add(shape);
  sewing.Perform(new oc.Message_ProgressRange());
  const sewn = sewing.SewedShape();
  const [shell, ...others] = exploredShapes(oc, sewn, 'TopAbs_SHELL');
  // Five sides of a box leave four free edges, and two separate boxes give two shells, so both
  // come back as sewn.
  const isClosed = shell && others.length === 0 && sewing.NbFreeEdges() === 0;
  return {
    shape: isClosed
      ? orientOutward(oc, new oc.BRepBuilderAPI_MakeSolid(oc.TopoDS.Shell(shell)).Solid())
      : sewn,
    history: {
      // A part that sewing left alone stands for itself, so the list is never empty.
      modified: (part) =>
        sewing.IsModifiedSubShape(part) ? [sewing.ModifiedSubShape(part)] : [part],
    },
  };
}
