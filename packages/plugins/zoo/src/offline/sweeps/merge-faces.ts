import type { Face, OpenCascadeInstance } from '../native-types.ts';
import { toShapeList } from '../native-values.ts';
import { subShapes } from '../subshapes.ts';

/** Merges faces that touch each other in a plane into as few as possible. */
export function mergeFaces(oc: OpenCascadeInstance, faces: readonly Face[]): readonly Face[] {
  if (faces.length < 2) return faces;
  const fuse = new oc.BRepAlgoAPI_Fuse();
  fuse.SetArguments(toShapeList(oc, faces.slice(0, 1)));
  fuse.SetTools(toShapeList(oc, faces.slice(1)));
  fuse.Build(new oc.Message_ProgressRange());
  fuse.SimplifyResult(true, true, 1e-9);
  return subShapes(oc, fuse.Shape(), 'TopAbs_FACE');
}
