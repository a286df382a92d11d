/*
 * Turns one source file into one encoded image and reports the outcome as a kernel result. Options
 * are parsed and the file's size and header checked before the source decodes it; the pixels then
 * go to the encoder. Every error thrown inside the `try` ends in `failure`, which keeps the kind
 * of a `RasterImageError` for the caller. The tracing span covers all of this.
 */
import { fileNameOf, messageOf } from '@zorlen/core';
import { imageFormats, probeImage, type ImageFormat, type ImageProbe } from '@zorlen/core/images';
import {
  createKernelError,
  createKernelSuccess,
  type KernelFailure,
  type TranscodeRequest,
  type TranscodeResult,
  type TranscoderImplementation,
} from '@zorlen/runtime';
import { encodeRasterImage, type RasterEncoders } from './encode-image.ts';
import {
  parseRasterOptions,
  rasterMaxInputBytes,
  rasterMaxPixels,
  type RasterTarget,
} from './options.ts';
import { RasterImageError, type RasterImage } from './raster-image.ts';

/** What one transcoder reads. */
export interface RasterSource {
  /** Names it in messages. */
  readonly title: string;
  readonly spanName: string;
  /** Names formats in messages. */
  readonly titleOf: (format: ImageFormat) => string;
  /**
   * May reject with a `RasterImageError` to choose the kind and message itself; `convertImage`
   * wraps other errors as "decode".
   */
  readonly decode: (
    bytes: Uint8Array,
    probe: ImageProbe,
    maxPixels: number,
  ) => Promise<RasterImage>;
}

type Services = Parameters<TranscoderImplementation['transcode']>[1];

/** Whatever is wrong with the image is a result, not a throw. */
export async function convertImage(
  source: RasterSource,
  encoders: RasterEncoders,
  { from, to, files, options }: TranscodeRequest,
  { logger, tracer, signal }: Services,
): Promise<TranscodeResult> {
  const target = to as RasterTarget;
  const span = tracer.startSpan(source.spanName, { from, to });
  try {
    // Both no file and more than one are refused, and the message tells how many came.
    const [file, ...others] = files;
    if (!file || others.length > 0) {
      const message = `${source.title} transcoding expected exactly one source image, received ${files.length}`;
      throw new RasterImageError('input', message);
    }
    // Parsed before decoding, so that options which don't parse cost no decoder work. The encoder
    // gets the raw options and parses them again.
    const { maxPixels } = parseRasterOptions(target, options);
    const probe = admit(source, file.bytes, from as ImageFormat, maxPixels);
    const { format, width, height } = probe;
    const title = source.titleOf(format);
    logger.log(`Converting ${title} ${width}×${height} → ${to}`);
    const image = await source.decode(file.bytes, probe, maxPixels).catch((error: unknown) => {
      if (error instanceof RasterImageError) throw error;
      const message = `${title} decoding failed: ${messageOf(error)}`;
      throw new RasterImageError('decode', message, { cause: error });
    });
    // The decoder isn't handed the signal, so an abort during decoding takes effect here, before
    // any encoding.
    signal.throwIfAborted();
    const { bytes, mimeType } = await encodeRasterImage(encoders, image, { to: target, options });
    return createKernelSuccess([{ name: outputName(file.name, target), mimeType, bytes }]);
  } catch (error) {
    return failure(error);
  } finally {
    // Runs after success and failure alike, so the span is closed on both ways out.
    span.end();
  }
}

/** Refuses by size and header alone, so that no decoder meets an image that would fill the memory. */
function admit(
  source: RasterSource,
  bytes: Uint8Array,
  declared: ImageFormat,
  maxPixels: number,
): ImageProbe {
  // Until the bytes have been probed, messages can name just the declared format.
  const title = source.titleOf(declared);
  if (bytes.length > rasterMaxInputBytes) {
    const message = `${title} input of ${bytes.length} bytes exceeds the ${rasterMaxInputBytes}-byte limit`;
    throw new RasterImageError('limit', message);
  }
  const probe = probeImage(bytes);
  if (!probe) throw new RasterImageError('input', `The source is not a readable ${title} image`);
  const { format, width, height, animated } = probe;
  // The declared format must match the bytes. A PNG declared as JPEG is refused here and never
  // reaches a decoder.
  if (format !== declared) {
    const message = `The source was declared ${title} but its bytes are ${source.titleOf(format)}`;
    throw new RasterImageError('input', message);
  }
  // Options can lower the plugin's own limit but not raise it. With a limit of 1,000,000, an image
  // of 1000×1000 passes and one of 1001×1000 doesn't.
  const limit = Math.min(maxPixels, rasterMaxPixels);
  if (width * height > limit) {
    const message = `${title} of ${width}×${height} exceeds the ${limit}-pixel limit`;
    throw new RasterImageError('limit', message);
  }
  // Other formats aren't refused for being animated.
  if (format === 'webp' && animated) {
    const message = 'Animated WebP is not supported; export one frame as PNG or JPEG';
    throw new RasterImageError('unsupported', message);
  }
  return probe;
}

/** "photos/door.heic" becomes "door.jpg". */
function outputName(name: string, to: RasterTarget): string {
  // Drops the last extension alone: "a.b.png" gives "a.b". A name that is nothing but an extension
  // leaves an empty stem, which becomes "image".
  const stem = fileNameOf(name).replace(/\.[^.]*$/, '');
  return `${stem || 'image'}.${imageFormats[to].extensions[0]}`;
}

/**
 * Errors of other classes have no kind of their own and are reported as "decode".
 */
function failure(error: unknown): KernelFailure {
  const kind = error instanceof RasterImageError ? error.kind : 'decode';
  return createKernelError([
    {
      message: messageOf(error),
      code: 'RUNTIME',
      type: 'runtime',
      severity: 'error',
      details: { type: 'image', kind },
    },
  ]);
}
