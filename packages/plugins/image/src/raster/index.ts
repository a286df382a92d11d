// For plug-ins that read images of other formats.

export { createRasterCodecs, type RasterCodecs } from './codecs.ts';
export { convertImage, type RasterSource } from './convert-image.ts';
export { RasterImageError, toImage, type RasterImage } from './raster-image.ts';
