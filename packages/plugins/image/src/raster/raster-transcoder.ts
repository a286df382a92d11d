/*
 * Ties seven source formats to one decoder, which is imported only when a source is opened; the
 * codecs passed to openSource stay bound in its decode callback.
 */
import { imageFormats } from '@zorlen/core/images';
import { defineImageTranscoder } from './define-image-transcoder.ts';

export const rasterTranscoder = defineImageTranscoder({
  id: 'raster',
  reads: ['jpeg', 'png', 'webp', 'avif', 'gif', 'tiff', 'bmp'],
  async openSource(codecs) {
    const { decodeRaster } = await import('./decode-raster.ts');
    return {
      title: 'Raster',
      spanName: 'raster.transcode',
      titleOf: (format) => imageFormats[format].title,
      decode: (bytes, { format }, maxPixels) => decodeRaster(codecs, format, bytes, maxPixels),
    };
  },
});
