/*
 * Encodes raw pixels and checks the outcome. The check is exported on its own for bytes that were
 * encoded elsewhere, and the encoder's name goes into its message. Failures of both come out as a
 * RenderError.
 */
import { messageOf } from '@zorlen/core';
import { imageFormats, probeImage } from '@zorlen/core/images';
import { CodecsUnavailableError, type RasterCodecs } from './raster/codecs.ts';
import type { RasterImage } from './raster/raster-image.ts';
import { RenderError } from './render-error.ts';

export type PictureFormat = 'png' | 'webp';

/** Takes a quality from 0 to 1, which only WebP has. */
export async function encodePicture(
  codecs: Pick<RasterCodecs, 'encodePng' | 'encodeWebp'>,
  image: RasterImage,
  format: PictureFormat,
  quality: number,
): Promise<Uint8Array<ArrayBuffer>> {
  let bytes;
  try {
    // The WebP encoder gets the quality in hundredths, so 0.8 becomes 80.
    bytes = await (format === 'png'
      ? codecs.encodePng(image)
      : codecs.encodeWebp(image, quality * 100));
  } catch (error) {
    // Codecs that can't be used are told apart from a picture that can't be encoded, and the first
    // error is kept as the cause.
    const code = error instanceof CodecsUnavailableError ? 'backend' : 'encode';
    throw new RenderError(code, messageOf(error), { cause: error });
  }
  // Stands outside the try, so its RenderError isn't wrapped a second time.
  assertPicture(bytes, { format, ...image }, 'sharp');
  return bytes;
}

export function assertPicture(
  bytes: Uint8Array,
  {
    format,
    width,
    height,
  }: { readonly format: PictureFormat; readonly width: number; readonly height: number },
  encoder: string,
): void {
  const probe = probeImage(bytes);
  // Bytes that give no probe at all fail here too, so the size can be read below.
  if (probe?.format !== format) {
    throw new RenderError(
      'encode',
      `${encoder} returned invalid ${imageFormats[format].title} bytes`,
    );
  }
  if (probe.width !== width || probe.height !== height) {
    const [expected, actual] = [`${width}×${height}`, `${probe.width}×${probe.height}`];
    throw new RenderError('encode', `${encoder} returned ${actual} instead of ${expected}`);
  }
}
