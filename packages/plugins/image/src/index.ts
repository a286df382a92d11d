import { definePlugin } from '@zorlen/runtime';
import { svgTranscoder } from './drawing/svg-transcoder.ts';
import { rasterTranscoder } from './raster/raster-transcoder.ts';

/** Makes pictures of models and drawings, and converts images. */
export const image = definePlugin({
  meta: { name: '@zorlen/image-plugin' },
  presets: { default: ['transcoders.raster', 'transcoders.svg'] },
  transcoders: { raster: rasterTranscoder, svg: svgTranscoder },
});
