import { definePlugin } from '@zorlen/runtime';
import { svgTranscoder } from './drawing/svg-transcoder.ts';
import { rasterTranscoder } from './raster/raster-transcoder.ts';
import { glbTranscoder } from './scene/glb-transcoder.ts';

/** Makes pictures of models and drawings, and converts images. */
export const image = definePlugin({
  meta: { name: '@zorlen/image-plugin' },
  presets: { default: ['transcoders.raster', 'transcoders.svg', 'transcoders.glb'] },
  transcoders: { raster: rasterTranscoder, svg: svgTranscoder, glb: glbTranscoder },
});
