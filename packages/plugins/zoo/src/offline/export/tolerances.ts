import {
  occtExplicitTessellationDefaults,
  resolveOcctTessellation,
  toMeshTolerances,
  type MeshTolerances,
} from '@zorlen/opencascade';
import type { TessellationRequest } from '@zorlen/runtime';
import type { OpenCascadeInstance } from '../native-types.ts';
import type { ExportSolid } from './coordinates.ts';

/** How finely the solids of one file are meshed. A picture is coarser than what is made from a file. */
export function meshTolerances(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  purpose: 'preview' | 'export',
  asked?: TessellationRequest,
): MeshTolerances {
  const tessellation = resolveOcctTessellation({
    tessellation: asked ?? (purpose === 'preview' ? 'medium' : 'high'),
    explicitDefaults: occtExplicitTessellationDefaults[asked === undefined ? purpose : 'export'],
    measureDiagonal() {
      const box = new oc.Bnd_Box();
      // The box follows the geometry, since a mesh may be left from another file.
      for (const { shape } of solids) oc.BRepBndLib.Add(shape, box, false);
      return Math.sqrt(box.SquareExtent());
    },
  });
  return toMeshTolerances(tessellation);
}
