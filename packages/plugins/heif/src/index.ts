/*
 * Registers a transcoder that reads HEIC, and imports its decoder only when a source is opened,
 * not along with the plugin.
 */
import { defineImageTranscoder } from '@zorlen/image-plugin/raster';
import { definePlugin } from '@zorlen/runtime';

const heicTranscoder = defineImageTranscoder({
  id: 'heic',
  reads: ['heic'],
  async openSource() {
    const { createHeifDecoder } = await import('./heif-decoder.ts');
    // `decode` is taken off its object, so it must work without `this`.
    const { decode } = createHeifDecoder();
    return {
      title: 'HEIC',
      spanName: 'heif.transcode',
      titleOf: (format) => (format === 'heic' ? 'HEIC' : format),
      decode,
    };
  },
});

/** Converts the photos of phones. */
export const heif = definePlugin({
  meta: { name: '@zorlen/heif-plugin' },
  presets: { default: ['transcoders.default'] },
  transcoders: { default: heicTranscoder },
});
