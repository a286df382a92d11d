/*
 * Declares the conversion from SVG to PNG and WebP. The codecs and the conversion itself are
 * imported when initialize and transcode run, and the codecs made once are handed to transcode and
 * disposed of at the end.
 */
import { defineTranscoder, drawingImageOptionsSchema as optionsSchema } from '@zorlen/runtime';

/** Makes pictures of drawings. */
export const svgTranscoder = defineTranscoder({
  id: 'svg-image',
  edges: ['png', 'webp'].map((to) => ({ from: 'svg', to, optionsSchema })),
  async initialize() {
    const { createRasterCodecs } = await import('../raster/codecs.ts');
    return createRasterCodecs();
  },
  async transcode(request, services, codecs) {
    const { transcodeSvg } = await import('./transcode-svg.ts');
    return transcodeSvg(request, services, codecs);
  },
  onDispose: (codecs) => codecs.dispose(),
});
