import {
  resolveOcctTessellation,
  type OcctTessellation,
  type OcctTessellationRequest,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { OpencascadeHandle } from './shapes.ts';

export type ShapesTessellationRequest = Omit<OcctTessellationRequest, 'measureDiagonal'>;

/** How finely a request wants these shapes. */
export function resolveOpencascadeTessellation(
  oc: OpenCascadeInstance,
  entries: OpencascadeHandle,
  request: ShapesTessellationRequest,
): OcctTessellation {
  return resolveOcctTessellation({
    ...request,
    measureDiagonal() {
      using box = new oc.Bnd_Box();
      // The box follows the geometry, since a mesh may be left from another request.
      for (const { shape } of entries) oc.BRepBndLib.Add(shape, box, false);
      return Math.sqrt(box.SquareExtent());
    },
  });
}
