import { imageFormats, type ImageProbe } from '@zorlen/core/images';
import type { RasterCodecs } from './codecs.ts';
import { decodeBmp } from './decode-bmp.ts';
import { RasterImageError, toImage, type RasterImage } from './raster-image.ts';

/** The format has been told by the file's own bytes. */
export async function decodeRaster(
  codecs: Pick<RasterCodecs, 'decode'>,
  bytes: Uint8Array,
  { format }: Pick<ImageProbe, 'format'>,
  maxPixels: number,
): Promise<RasterImage> {
  const { title } = imageFormats[format];
  switch (format) {
    case 'jpeg':
    case 'png':
    case 'webp':
    case 'avif':
    case 'gif':
    case 'tiff':
      return toImage(await codecs.decode(bytes, maxPixels), title);
    case 'bmp':
      return decodeBmp(bytes, maxPixels);
    default:
      throw new RasterImageError('unsupported', `${title} is not supported`);
  }
}
