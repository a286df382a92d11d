import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { withScratchFile } from '../brep-bytes.ts';
import type { Bindings } from '../instance.ts';

/** What OpenCascade has read of a STEP file. */
export interface StepShapes {
  /** All shapes of the file, in its assembly. */
  readonly whole: TopoDS_Shape;
  /**
   * What has become of an instance of the text, such as a solid or a face: OpenCascade mends and divides some. The
   * instance is named by its number, and by its place among all instances, from 1. Gives nothing for what is broken.
   */
  find(instance: number, place: number): TopoDS_Shape | undefined;
}

/** Gives nothing where a file is damaged, or has no shapes. */
export function readStep(oc: Bindings, bytes: Uint8Array): StepShapes | undefined {
  const reader = new oc.STEPControl_Reader();
  const isRead = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, bytes);
    return reader.ReadFile(path) === 'IFSelect_RetDone';
  });
  if (!isRead) return undefined;
  using progress = new oc.Message_ProgressRange();
  reader.TransferRoots(progress);
  if (reader.NbShapes() === 0) return undefined;
  const whole = reader.OneShape();
  const model = reader.StepModel();
  return {
    whole,
    find(instance, place) {
      if (place > model.NbEntities()) return undefined;
      using entity = model.Value(place);
      if (model.IdentLabel(entity) !== instance) return undefined;
      try {
        // What was transferred with the whole is only looked up.
        if (!reader.TransferEntity(entity)) return undefined;
      } catch {
        return undefined; // it failed with the whole, too, which was read without it
      }
      const shape = reader.Shape(reader.NbShapes());
      reader.ClearShapes();
      return shape.IsNull() ? undefined : shape;
    },
  };
}
