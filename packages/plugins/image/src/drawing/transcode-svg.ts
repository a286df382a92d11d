/*
 * Converts exactly one SVG file to a PNG or WebP file. Both formats are drawn by renderSvg, but
 * PNG bytes come straight from the rasteriser and are checked here, while WebP takes the raw
 * pixels through the codecs and is checked in encodePicture. Errors on the way are caught and
 * returned as a failure.
 */
import { imageFormats } from '@zorlen/core/images';
import {
  createKernelSuccess,
  type DrawingImageSettings,
  type TranscodeRequest,
  type TranscodeResult,
  type TranscoderImplementation,
} from '@zorlen/runtime';
import { asBuffer } from '@zorlen/core';
import { assertPicture, encodePicture, type PictureFormat } from '../encode-picture.ts';
import type { RasterCodecs } from '../raster/codecs.ts';
import { RenderError, renderFailure } from '../render-error.ts';
import { renderSvg } from './render-svg.ts';

type Services = Parameters<TranscoderImplementation['transcode']>[1];

/** Whatever is wrong with the drawing is a result, not a throw. */
export async function transcodeSvg(
  { to, files, options }: TranscodeRequest,
  { logger }: Pick<Services, 'logger'>,
  codecs: Pick<RasterCodecs, 'encodePng' | 'encodeWebp'>,
): Promise<TranscodeResult> {
  const [file, ...others] = files;
  if (!file || others.length > 0) {
    const message = `SVG transcoding expected exactly one source artifact, received ${files.length}`;
    return renderFailure(new RenderError('parse', message));
  }
  logger.log(`Rendering SVG → ${to}`);
  try {
    // Whatever isn't WebP is made a PNG, and the name and media type of the file follow this
    // format, so they match the bytes.
    const format: PictureFormat = to === 'webp' ? 'webp' : 'png';
    const svg = new TextDecoder().decode(file.bytes);
    const settings = options as unknown as DrawingImageSettings;
    // The await has to stand inside the try, or a rejected rendering would get past the catch.
    const bytes = await (format === 'webp'
      ? renderSvgWebp(svg, settings, codecs)
      : renderSvgPng(svg, settings));
    return createKernelSuccess([
      { name: `render.${format}`, mimeType: imageFormats[format].mediaType, bytes },
    ]);
  } catch (error) {
    return renderFailure(error);
  }
}

async function renderSvgPng(
  svg: string,
  settings: DrawingImageSettings,
): Promise<Uint8Array<ArrayBuffer>> {
  // The PNG is made inside the callback, because renderSvg hands out the image nowhere else.
  const bytes = await renderSvg(svg, settings, (image) => asBuffer(image.asPng()));
  // The settings carry the requested width and height, which the encoded picture has to match.
  assertPicture(bytes, { format: 'png', ...settings }, 'resvg');
  return bytes;
}

async function renderSvgWebp(
  svg: string,
  settings: DrawingImageSettings,
  codecs: Pick<RasterCodecs, 'encodePng' | 'encodeWebp'>,
): Promise<Uint8Array<ArrayBuffer>> {
  // The background is opaque, so no colour is weighted by its alpha.
  const image = await renderSvg(svg, settings, ({ pixels, width, height }) => ({
    data: new Uint8ClampedArray(pixels),
    width,
    height,
  }));
  return encodePicture(codecs, image, 'webp', settings.quality);
}
