/*
 * Turns the bytes of a HEIF image into tightly packed RGBA pixels with libheif, run as
 * WebAssembly. A decoder's calls share one library instance, while each decode has its own
 * context, image handle and decoded image. The pixels are copied out before these are released.
 * Failures found while decoding are thrown as RasterImageError; a failed load passes on its own
 * error.
 */
import { RasterImageError, type RasterImage } from '@zorlen/image-plugin/raster';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import { instantiateLibheif, isFailure, type DecodedImage, type Libheif } from './libheif.ts';

export interface HeifDecoder {
  /** Gives the file's primary image, upright. */
  decode(bytes: Uint8Array): Promise<RasterImage>;
}

/** Loads the library with the first image, and again after a load that failed. */
export function createHeifDecoder(
  compile: (url: string) => Promise<WebAssembly.Module> = compileWasmStreaming,
): HeifDecoder {
  let loading: Promise<Libheif> | undefined;
  const load = () =>
    (loading ??= instantiateLibheif(compile).catch((error: unknown) => {
      // A rejected promise left here would be handed to each later decode. Calls that arrive
      // during a load share that attempt, and its error.
      loading = undefined;
      throw error;
    }));
  return { decode: async (bytes) => decodePrimaryImage(await load(), bytes) };
}

/**
 * Has no await, so two decodes never interleave on the shared library.
 */
function decodePrimaryImage(libheif: Libheif, bytes: Uint8Array): RasterImage {
  const context = libheif.heif_context_alloc();
  let handle: object | undefined;
  let decoded: DecodedImage | undefined;
  try {
    const { code, message } = libheif.heif_context_read_from_memory(context, bytes);
    if (code !== libheif.heif_error_code.heif_error_Ok) throw failed(message);
    const primary = libheif.heif_js_context_get_primary_image_handle(context);
    if (!primary || isFailure(primary)) throw failed('the file has no primary image');
    handle = primary;
    const answer = libheif.heif_js_decode_image2(
      handle,
      libheif.heif_colorspace.heif_colorspace_RGB,
      libheif.heif_chroma.heif_chroma_interleaved_RGBA,
    );
    if (!answer || isFailure(answer)) throw failed('libheif returned no image');
    decoded = answer;
    return toRgba(libheif, decoded);
  } finally {
    // Both variables are set only after their checks, so a decode that fails midway releases just
    // what it obtained.
    if (decoded) libheif.heif_image_release(decoded.image);
    if (handle) libheif.heif_image_handle_release(handle);
    libheif.heif_context_free(context);
  }
}

/** The library pads each row. */
export function toRgba(
  { heif_channel }: Pick<Libheif, 'heif_channel'>,
  { channels }: Pick<DecodedImage, 'channels'>,
): RasterImage {
  const plane = channels.find(({ id }) => id === heif_channel.heif_channel_interleaved);
  const { data: samples = new Uint8Array(), width = 0, height = 0, stride = 0 } = plane ?? {};
  const rowLength = width * 4;
  // The last row may come without padding: width 3, height 2 and stride 16 need 16 + 12 = 28
  // samples, not 32. A missing plane has width 0 and fails here too.
  const isWhole =
    width > 0 &&
    height > 0 &&
    stride >= rowLength &&
    samples.length >= stride * (height - 1) + rowLength;
  if (!isWhole) throw failed('libheif returned no RGBA plane');
  const data = new Uint8ClampedArray(rowLength * height);
  for (let row = 0; row < height; row += 1) {
    // With those numbers, row 1 is read from 16 up to 28 and written at 12.
    data.set(samples.subarray(row * stride, row * stride + rowLength), row * rowLength);
  }
  return { data, width, height };
}

function failed(reason: string): RasterImageError {
  return new RasterImageError('decode', `HEIC decoding failed: ${reason}`);
}
