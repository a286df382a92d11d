// Meshes one file, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { BrepLoader, type BrepLoaderOptions } from './brep-loader.ts';

export interface ImportData {
  readonly source: Uint8Array;
  readonly options: BrepLoaderOptions;
}

const { source, options } = workerData as ImportData;
const files = [{ name: `model.${options.format}`, bytes: source }];
const glb = await new BrepLoader().initialize(options).load(files);
parentPort!.postMessage(glb, [glb.buffer as ArrayBuffer]);
