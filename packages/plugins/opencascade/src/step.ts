/*
 * Writes the shapes of finite size into one STEP file and reports the others as empty. The
 * bounding box of each shape decides to which group it belongs, and both groups keep the order of
 * the handle.
 */
import {
  createEmptyShapeIssue,
  writeStep,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { StepExportOptions } from '@zorlen/opencascade/step-options';
import type { KernelExportResult, KernelRuntime } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { kernelId } from './identity.ts';
import type { OpencascadeHandle } from './shapes.ts';

/** Writes the shapes as one assembly. The caller's scope frees what is made for it. */
export function exportOpencascadeStep(
  openCascade: OpenCascadeInstance,
  handle: OpencascadeHandle,
  { tracer, options }: { tracer: KernelRuntime['tracer']; options: StepExportOptions },
): KernelExportResult {
  // OpenCascade breaks down over solids without a finite size.
  const empty = handle.filter(({ shape }) => !hasSize(openCascade, shape));
  // If no shape has a size, the writer still runs, with an empty list.
  const solids = handle.filter((entry) => !empty.includes(entry));
  const bytes = writeStep(solids, { openCascade, tracer, options });
  return {
    files: [createExportFile('step', 'model.step', bytes)],
    issues: empty.map(({ name }) =>
      createEmptyShapeIssue({ kernelId, name, reason: 'it has no size' }),
    ),
  };
}

function hasSize(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  using box = new oc.Bnd_Box();
  // False keeps a mesh left on the shape out of the measurement, so the box follows the geometry.
  oc.BRepBndLib.Add(shape, box, false);
  // An open box reaches to infinity in some direction, as that of a half-space does.
  return !box.IsVoid() && !box.IsOpen() && Number.isFinite(box.SquareExtent());
}
