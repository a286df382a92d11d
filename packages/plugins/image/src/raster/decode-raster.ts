/*
 * Sends an image to the decoder for its format: the codecs, whose pixels pass through `toImage`,
 * or the bitmap reader of this plugin.
 */
import { imageFormats, type ImageFormat } from '@zorlen/core/images';
import type { RasterCodecs } from './codecs.ts';
import { decodeBmp } from './decode-bmp.ts';
import { RasterImageError, toImage, type RasterImage } from './raster-image.ts';

/** Takes the format that the image's own bytes have told. */
export async function decodeRaster(
  codecs: Pick<RasterCodecs, 'decode'>,
  format: ImageFormat,
  bytes: Uint8Array,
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
      // Runs on the calling thread. As the function is async, a `BmpDecodeError` still arrives as
      // a rejection.
      return decodeBmp(bytes, maxPixels);
    default:
      throw new RasterImageError('unsupported', `${title} is not supported`);
  }
}
