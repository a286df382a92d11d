import { drawFeatureEdges } from '@zorlen/gltf';
import { runThreadTask } from '@zorlen/runtime/kernel-services';

/** Finding the edges of a larger model takes longer than starting a thread for it. */
const MAX_BYTES_HERE = 4 * 1024 ** 2;

/** Draws the edges of the model's surfaces as lines. */
export async function drawEdges(glb: Uint8Array, signal: AbortSignal): Promise<Uint8Array> {
  if (glb.length <= MAX_BYTES_HERE) return drawFeatureEdges(glb);
  return runThreadTask(new URL('edges-thread.ts', import.meta.url), {
    workerData: glb,
    signal,
    hear: (drawn) => drawn as Uint8Array,
  });
}
