import type { ImageFormat } from '@zorlen/core/images';
import { defineTranscoder } from '@zorlen/runtime';
import type { RasterCodecs } from './codecs.ts';
import type { RasterSource } from './convert-image.ts';
import { rasterOptionsSchemas, type RasterTarget } from './options.ts';

export interface ImageTranscoderOptions {
  readonly id: string;
  readonly reads: readonly ImageFormat[];
  /** Called once, when the first image is converted. */
  readonly openSource: (codecs: RasterCodecs) => RasterSource | Promise<RasterSource>;
}

/** Declares a transcoder that reads images of its own formats, and writes each format that the codecs write. */
export function defineImageTranscoder({ id, reads, openSource }: ImageTranscoderOptions) {
  const targets = Object.keys(rasterOptionsSchemas) as RasterTarget[];
  return defineTranscoder({
    id,
    edges: reads.flatMap((from) =>
      targets.map((to) => ({ from, to, optionsSchema: rasterOptionsSchemas[to] })),
    ),
    async initialize() {
      const { createRasterCodecs } = await import('./codecs.ts');
      const codecs = createRasterCodecs();
      return { codecs, source: await openSource(codecs) };
    },
    async transcode(request, services, { codecs, source }) {
      const { convertImage } = await import('./convert-image.ts');
      return convertImage(source, codecs, request, services);
    },
    onDispose: ({ codecs }) => codecs.dispose(),
  });
}
