import { defineTranscoder, renderImageOptionsSchema as optionsSchema } from '@zorlen/runtime';

/** Makes pictures of models. */
export const glbTranscoder = defineTranscoder({
  id: 'glb-image',
  edges: ['png', 'webp'].map((to) => ({
    from: 'glb',
    to,
    optionsSchema,
    content: ['includeEdges'],
    // Pictures have a world of their own, and find their way from glTF's.
    pinnedSourceOptions: { coordinateSystem: 'y-up', unit: { length: 'meter' } },
  })),
  async initialize() {
    const { createRasterCodecs } = await import('../raster/codecs.ts');
    return createRasterCodecs();
  },
  async transcode(request, services, codecs) {
    const { transcodeGlb } = await import('./transcode-glb.ts');
    return transcodeGlb(request, services, codecs);
  },
  onDispose: (codecs) => codecs.dispose(),
});
