import { definePlugin, defineTranscoder } from '@zorlen/runtime';
import { z } from 'zod';
import type { MorphexContext } from './transcode.ts';

/** `strict` makes a conversion fail rather than lose anything. */
const optionsSchema = z.strictObject({ strict: z.boolean().default(false) });

const morphexTranscoder = defineTranscoder({
  id: 'morphex',
  edges: [{ from: 'brep', to: 'step', optionsSchema }],
  async initialize(): Promise<MorphexContext> {
    const { prepareMorphex } = await import('./prepare.ts');
    return prepareMorphex(process.env);
  },
  async transcode(request, services, context) {
    const { transcodeShapes } = await import('./transcode.ts');
    return transcodeShapes(request, services, context);
  },
});

/** Converts exact shapes between formats, with engines that a host of their own delivers. */
export const morphex = definePlugin({
  meta: { name: '@zorlen/morphex-plugin' },
  presets: { default: ['transcoders.default'] },
  transcoders: { default: morphexTranscoder },
});
