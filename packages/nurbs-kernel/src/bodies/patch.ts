import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { noResult } from '../runtime/failures.ts';
import type { Range, Surface } from '../surfaces/data.ts';
import { type Body, createBody } from './body.ts';
import { writeShape } from './text/write-shape.ts';

/** How close the rows of a surface must lie to count as one point, or as one seam. */
const TOLERANCE = 1e-7;

/** A sheet of one face: what a surface covers within ranges of u and v, with its seams and tips. */
export function patchOf(oc: OpenCascadeInstance, surface: Surface, u: Range, v: Range): Body {
  const faces = [{ surface, tolerance: TOLERANCE, loops: [] }];
  using carrier = oc.BRepToolsWrapper.Read(
    writeShape({ vertices: [], edges: [], faces, shells: [] }),
  );
  using native = oc.BRep_Tool.Surface(oc.TopoDS.Face(carrier));
  using maker = new oc.BRepBuilderAPI_MakeFace(native, ...u, ...v, TOLERANCE);
  if (!maker.IsDone()) throw noResult('the surface has no such face');
  return createBody(oc, maker.Face());
}
