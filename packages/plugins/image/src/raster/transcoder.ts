/*
 * Declares a transcoder from seven image formats to each target that has an options schema. What
 * initialize returns comes back as the codecs of transcode and onDispose, so it must run first and
 * its result lives until disposal. The heavier modules are imported within the methods, not when
 * this one loads.
 */
import { imageFormats, type ImageFormat } from '@zorlen/core/images';
import { defineTranscoder, type TranscoderEdge } from '@zorlen/runtime';
import type { RasterSource } from './convert-image.ts';
import { rasterOptionsSchemas, type RasterTarget } from './options.ts';

const sources: readonly ImageFormat[] = ['jpeg', 'png', 'webp', 'avif', 'gif', 'tiff', 'bmp'];

/** Gives the edges of a transcoder that reads some formats and writes each that the codecs write. */
export function rasterEdges(sources: readonly ImageFormat[]): TranscoderEdge[] {
  const targets = Object.keys(rasterOptionsSchemas) as RasterTarget[];
  // Seven sources and three targets give 21 edges. A format may lead to itself: PNG to PNG still
  // applies options such as maxEdge.
  return sources.flatMap((from) =>
    targets.map((to) => ({ from, to, optionsSchema: rasterOptionsSchemas[to] })),
  );
}

export const rasterTranscoder = defineTranscoder({
  id: 'raster',
  edges: rasterEdges(sources),
  async initialize() {
    const { createRasterCodecs } = await import('./codecs.ts');
    return createRasterCodecs();
  },
  async transcode(request, services, codecs) {
    const { convertImage } = await import('./convert-image.ts');
    const { decodeRaster } = await import('./decode-raster.ts');
    const source: RasterSource = {
      title: 'Raster',
      spanName: 'raster.transcode',
      titleOf: (format) => imageFormats[format].title,
      decode: (bytes, probe, maxPixels) => decodeRaster(codecs, bytes, probe, maxPixels),
    };
    return convertImage(source, codecs, request, services);
  },
  onDispose: (codecs) => codecs.dispose(),
});
