/*
 * Runs a STEP export inside an epoch: it sorts the handle's shapes into solids and drawings, drops
 * solids for which no box is found, and hands the rest to writeStep. The bytes come back as one
 * file, along with an issue for each dropped solid, so a shape without a size doesn't stop the
 * export of the others.
 */
import { createEmptyShapeIssue, writeStep, type StepSolid } from '@zorlen/opencascade';
import type { StepExportOptions } from '@zorlen/opencascade/step-options';
import type { KernelExportRequest, KernelExportResult, KernelRuntime } from '@zorlen/runtime';
import { asBuffer } from '@zorlen/core';
import type { ReplicadContext } from '../context.ts';
import type { ReplicadHandle } from '../handle.ts';
import { kernelId } from '../identity.ts';
import { drawingFaces } from '../interfaces/drawing-faces.ts';
import { partitionRenderConfigs, type SolidConfig } from '../shapes.ts';

/** Exports a model's solids or, where it has only drawings, the faces that they bound. */
export function exportStepModel(
  { handle, options }: KernelExportRequest<ReplicadHandle>,
  { tracer }: KernelRuntime,
  { epochs, meshMemo, openCascade }: ReplicadContext,
): Promise<KernelExportResult> {
  return epochs.run(async () => {
    const { svgConfigs, meshConfigs } = partitionRenderConfigs(handle.shapes);
    // OpenCascade breaks down over solids without a finite size.
    const empty = new Set(meshConfigs.filter(({ shape }) => !meshMemo.boxOf(shape)));
    // The choice rests on the solids before they are filtered: if a model has solids and all of
    // them are empty, nothing is left to write, and its drawings still don't take their place.
    const solids: readonly SolidConfig[] =
      meshConfigs.length > 0
        ? meshConfigs.filter((config) => !empty.has(config))
        : svgConfigs.map((config) => ({ ...config, shape: drawingFaces(config.shape) }));
    epochs.adopt(handle);
    const bytes = writeStep(solids.map(toStepSolid), {
      openCascade,
      tracer,
      options: options as StepExportOptions,
    });
    return {
      files: [{ name: 'model.step', bytes: asBuffer(bytes), mimeType: 'application/STEP' }],
      issues: Array.from(empty, ({ name }) =>
        createEmptyShapeIssue({ kernelId, name, reason: 'it has no size' }),
      ),
    };
  });
}

/**
 * Fields other than the shape and the interfaces pass through as they are.
 */
function toStepSolid({ shape, resolvedInterfaces, ...config }: SolidConfig): StepSolid {
  return { ...config, shape: shape.wrapped, interfaces: resolvedInterfaces };
}
