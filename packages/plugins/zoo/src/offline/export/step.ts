import {
  splitPipes,
  withPlainRings,
  withScratchFile,
  withSeamlessBalls,
} from '@zorlen/opencascade';
import { OfflineEngineError } from '../errors.ts';
import type { OpenCascadeInstance } from '../native-types.ts';
import type { ExportSolid } from './coordinates.ts';

/** Writes solids as STEP, in millimetres. Names and colours are left out. */
export function exportStep(oc: OpenCascadeInstance, solids: readonly ExportSolid[]): Uint8Array {
  const writer = new oc.STEPControl_Writer();
  // All writers of an instance have their settings in common.
  oc.Interface_Static.SetIVal('write.surfacecurve.mode', 1);
  oc.Interface_Static.SetCVal('write.step.unit', 'MM');
  const range = new oc.Message_ProgressRange();
  for (const { shape } of solids) {
    const writable = withSeamlessBalls(oc, withPlainRings(oc, splitPipes(oc, shape).shape));
    writer.Transfer(writable, 'STEPControl_AsIs', true, range);
  }
  return withScratchFile(oc, (path) => {
    if (writer.Write(path) !== 'IFSelect_RetDone') {
      throw new OfflineEngineError('STEP export failed', 'internal_engine');
    }
    return oc.FS.readFile(path);
  });
}
