// Meshes one file, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { BrepLoader, type BrepLoaderOptions, type MeshedFaces } from './brep-loader.ts';
import type { ReadShapes } from './format-reader.ts';

/**
 * Reaches the thread as a structured clone, so the options can only hold what can be cloned.
 */
export interface ImportData {
  readonly source: Uint8Array;
  readonly options: BrepLoaderOptions;
}

export interface ImportedModel {
  readonly glb: Uint8Array;
  /** For the next time that the file is meshed. */
  readonly shapes: ReadShapes | undefined;
  readonly faces: MeshedFaces;
}

const { source, options } = workerData as ImportData;
const files = [{ name: `model.${options.format}`, bytes: source }];
const loader = new BrepLoader().initialize(options);
const glb = await loader.load(files);
const { shapes, faces } = loader;
// The GLB's buffer is moved to the receiver rather than copied, so it is empty here afterwards.
// The shapes and faces are copied.
parentPort!.postMessage({ glb, shapes, faces } satisfies ImportedModel, [
  glb.buffer as ArrayBuffer,
]);
