/*
 * Fits an image to the longest edge allowed, lays it on a background if the target's options have
 * one, and encodes it within a byte limit. Lossy targets step down in quality and then in size
 * until the limit is met; PNG gets one attempt. Failures in these steps leave as a
 * `RasterImageError`.
 */
import { messageOf } from '@zorlen/core';
import { imageFormats } from '@zorlen/core/images';
import type { RasterCodecs } from './codecs.ts';
import { parseRasterOptions, type RasterOptions, type RasterTarget } from './options.ts';
import { RasterImageError, type RasterImage } from './raster-image.ts';
import { fit, matte } from './scaling.ts';

export interface EncodedImage {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
}

export type RasterEncoders = Pick<
  RasterCodecs,
  'encodeJpeg' | 'encodePng' | 'encodeWebp' | 'resize'
>;

/** Qualities that are tried one after the other until an image fits its byte limit. */
const rasterQualityLadder = [80, 70, 60, 50, 40, 30];

/** An image of this size is still of use when nothing else fits a byte limit. */
const LAST_RESORT_EDGE = 800;

/** Encodes an image, and may change it. */
export async function encodeRasterImage(
  encoders: RasterEncoders,
  image: RasterImage,
  { to, options }: { readonly to: RasterTarget; readonly options?: unknown },
): Promise<EncodedImage> {
  // Outside the `try`, so an error in the options isn't relabelled as "encode".
  const parsed = parseRasterOptions(to, options);
  try {
    const fitted = await fit(image, parsed.maxEdge, encoders.resize);
    // Works in place, and `fitted` may be the caller's own image.
    if ('background' in parsed) matte(fitted, parsed.background);
    const encoded =
      'quality' in parsed
        ? await encodeLossy(encoders, fitted, to, parsed)
        : await encodePng(encoders, fitted, parsed);
    const { width, height } = encoded.image;
    return { bytes: encoded.bytes, mimeType: imageFormats[to].mediaType, width, height };
  } catch (error) {
    if (error instanceof RasterImageError) throw error;
    throw new RasterImageError('encode', messageOf(error), { cause: error });
  }
}

interface Encoded {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly image: RasterImage;
}

async function encodePng(
  encoders: RasterEncoders,
  image: RasterImage,
  { maxBytes = Infinity }: RasterOptions<'png'>,
): Promise<Encoded> {
  const bytes = await encoders.encodePng(image);
  if (bytes.length > maxBytes) throw tooLarge('png', bytes, maxBytes);
  return { bytes, image };
}

async function encodeLossy(
  encoders: RasterEncoders,
  image: RasterImage,
  to: RasterTarget,
  { quality, maxBytes = Infinity }: RasterOptions<'webp'>,
): Promise<Encoded> {
  const encode = to === 'jpeg' ? encoders.encodeJpeg : encoders.encodeWebp;
  let bytes = await encode(image, quality);
  // The quality tried last, which the smaller image is encoded with. A request for 20 has no lower
  // steps and stays at 20.
  let lowest = quality;
  // Starts below the quality asked for: 75 goes on with 70, then 60.
  for (const lower of rasterQualityLadder.filter((step) => step < quality)) {
    if (bytes.length <= maxBytes) break;
    bytes = await encode(image, lower);
    lowest = lower;
  }
  if (bytes.length <= maxBytes) return { bytes, image };

  const smaller = await fit(image, LAST_RESORT_EDGE, encoders.resize);
  // If `fit` gave the same image back, encoding it again would change nothing, so the last bytes
  // stand.
  if (smaller !== image) bytes = await encode(smaller, lowest);
  if (bytes.length > maxBytes) throw tooLarge(to, bytes, maxBytes);
  return { bytes, image: smaller };
}

function tooLarge(to: RasterTarget, { length }: Uint8Array, maxBytes: number): RasterImageError {
  const { title } = imageFormats[to];
  return new RasterImageError(
    'encode',
    `${title} of ${length} bytes exceeds the ${maxBytes}-byte limit`,
  );
}
