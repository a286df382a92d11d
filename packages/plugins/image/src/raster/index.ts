// For plug-ins that read images of other formats. What they declare loads no codec.

export type { RasterCodecs } from './codecs.ts';
export type { RasterSource } from './convert-image.ts';
export { RasterImageError, type RasterImage } from './raster-image.ts';
export { defineImageTranscoder } from './define-image-transcoder.ts';
