import { definePlugin, defineTranscoder } from '@zorlen/runtime';
import { z } from 'zod';
import type { MorphexContext } from './transcode.ts';

/** `strict` makes a conversion fail rather than lose anything. */
const optionsSchema = z.strictObject({ strict: z.boolean().default(false) });

/** What is wanted most comes first: clients list it so. */
const pairs = [
  ['brep', 'step'],
  ['iges', 'step'],
  ['step', 'brep'],
  ['iges', 'brep'],
] as const;

const morphexTranscoder = defineTranscoder({
  id: 'morphex',
  edges: pairs.map(([from, to]) => ({ from, to, optionsSchema })),
  async initialize(): Promise<MorphexContext> {
    const { prepareMorphex } = await import('./prepare.ts');
    return prepareMorphex(process.env);
  },
  async transcode(request, services, context) {
    const { transcodeShapes } = await import('./transcode.ts');
    return transcodeShapes(request, services, context);
  },
});

/** Converts exact shapes between formats, in engines of their own. */
export const morphex = definePlugin({
  meta: { name: '@zorlen/morphex-plugin' },
  presets: { default: ['transcoders.default'] },
  transcoders: { default: morphexTranscoder },
});
