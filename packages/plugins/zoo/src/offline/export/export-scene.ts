/*
 * Chooses the writer for the requested format and brings the solids into the axes and units that
 * it needs. For STEP, STL, OBJ and PLY, a rotation and a factor go through prepareShapes first,
 * while glTF gets the solids as they stand in the scene. Tessellation settings reach only glTF,
 * and solid names only STEP.
 */
import type { OutputFormat3d } from '@kittycad/lib';
import type { SceneFile, SceneSettings } from '../../wire/engine-connection.ts';
import { badRequest } from '../errors.ts';
import type { OpenCascadeInstance } from '../native-types.ts';
import { perMillimetre } from '../units.ts';
import { coordsTrsf, prepareShapes, type ExportSolid } from './coordinates.ts';
import { exportGltf } from './gltf.ts';
import { exportMeshDocument } from './mesh-documents.ts';
import { exportStep } from './step.ts';
import { exportStl } from './stl.ts';

/** Writes the solids in the format that the export command asks for. */
export function exportScene(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  format: OutputFormat3d,
  { tessellation, solidNames }: SceneSettings = {},
): SceneFile[] {
  if (solids.length === 0) throw badRequest('Nothing to export');
  switch (format.type) {
    case 'gltf': {
      const isBinary = format.storage === 'binary';
      const name = isBinary ? 'output.glb' : 'output.gltf';
      return [{ name, ...exportGltf(oc, solids, isBinary, tessellation) }];
    }
    // The factor 1 leaves lengths in the scene's millimetres, so without a rotation the solids
    // pass through unchanged.
    case 'step': {
      const prepared = prepareShapes(oc, solids, coordsTrsf(oc, format.coords), 1);
      return [{ name: 'output.step', contents: exportStep(oc, prepared, solidNames) }];
    }
    case 'stl': {
      const factor = perMillimetre(format.units);
      const prepared = prepareShapes(oc, solids, coordsTrsf(oc, format.coords), factor);
      // Any storage other than binary, even none, gives text.
      return [{ name: 'output.stl', ...exportStl(oc, prepared, format.storage !== 'binary') }];
    }
    case 'obj':
    case 'ply': {
      const factor = perMillimetre(format.units);
      const prepared = prepareShapes(oc, solids, coordsTrsf(oc, format.coords), factor);
      return exportMeshDocument(oc, prepared, format.type);
    }
    // Unsupported formats fail as a bad request and not as an engine error.
    default:
      throw badRequest(`Offline export does not support ${format.type}`);
  }
}
