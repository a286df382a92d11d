import { defineMiddlewareV2 } from '@zorlen/runtime';
import { z } from 'zod';

/** Draws the edges into exported GLB and glTF files whose kernel doesn't. */
export const gltfEdgeDetection = defineMiddlewareV2({
  id: 'gltf-edge-detection',
  name: 'glTF edge detection',
  /** Faces that meet at this angle or a greater one have an edge between them. */
  optionsSchema: z.strictObject({ thresholdDegrees: z.number().min(0).max(180).default(30) }),
  content: { exports: { glb: ['includeEdges'], gltf: ['includeEdges'] } },

  async wrapExport(input, handler, { options: { thresholdDegrees }, logger }) {
    const result = await handler(input);
    if (input.content?.includeEdges !== true || !result.success) return result;
    const { addEdgeLines } = await import('./edge-lines.ts');
    const files = await Promise.all(
      result.data.map((file) => addEdgeLines(file, result.data, thresholdDegrees)),
    );
    logger.trace('Added edge primitives to exported GLTF');
    const isUnchanged = files.every((file, index) => file === result.data[index]);
    return isUnchanged ? result : { ...result, data: files };
  },
});
