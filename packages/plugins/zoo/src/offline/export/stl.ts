import { withScratchFile } from '@zorlen/opencascade';
import { OfflineEngineError } from '../errors.ts';
import type { OpenCascadeInstance } from '../native-types.ts';
import { makeCompound } from '../native-values.ts';
import type { ExportSolid } from './coordinates.ts';
import { meshTolerances } from './tolerances.ts';

/** Writes all solids as the triangles of one file. */
export function exportStl(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  isAscii: boolean,
): Uint8Array {
  const { linearTolerance, angularTolerance } = meshTolerances(oc, solids, 'export');
  const whole = makeCompound(
    oc,
    solids.map(({ shape }) => shape),
  );
  oc.ReplicadMeshExtractor.mesh(whole, linearTolerance, angularTolerance);
  return withScratchFile(oc, (path) => {
    if (!oc.StlAPI.Write(whole, path, isAscii)) {
      throw new OfflineEngineError('STL export failed', 'internal_engine');
    }
    return oc.FS.readFile(path);
  });
}
