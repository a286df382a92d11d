/*
 * Builds an evaluating, an exporting and a capturing function from one options object, so that
 * what the caller sets there, such as how runtime errors are mapped, reaches each of the three.
 */
import type { ModelClients } from '@zorlen/chat';
import { createCaptureImages } from './capture/capture-images.ts';
import { createEvaluateModel, type EvaluateOptions } from './evaluate/evaluate-model.ts';
import { createExportModel } from './export/export-model.ts';

/** Lets an agent's tools work with models through a kernel host. */
export function createRuntimeAgentClients(options: EvaluateOptions): Required<ModelClients> {
  return {
    kernelClient: { evaluateModel: createEvaluateModel(options) },
    graphics: { exportModel: createExportModel(options) },
    images: { captureImages: createCaptureImages(options) },
  };
}
