import { definePlugin } from '@zorlen/runtime';
import { rasterTranscoder } from './raster/raster-transcoder.ts';

/** Makes pictures of models and drawings, and converts images. */
export const image = definePlugin({
  meta: { name: '@zorlen/image-plugin' },
  presets: { default: ['transcoders.raster'] },
  transcoders: { raster: rasterTranscoder },
});
