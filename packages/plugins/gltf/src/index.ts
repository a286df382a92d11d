/*
 * Declares the conversions between GLB and glTF and loads the code that does them only once one is
 * asked for.
 */
import {
  definePlugin,
  defineTranscoder,
  type RuntimeContentDeclaration,
  type TranscoderEdge,
} from '@zorlen/runtime';
import { gltfOptionsSchema } from './options.ts';

const formats = ['glb', 'gltf'];
const content: RuntimeContentDeclaration = ['includeEdges', 'includeTopology'];
/**
 * Pairing the formats gives four edges, with glb to glb and gltf to gltf among them, so a model
 * can be compressed or unpacked without a change of format.
 */
const edges: TranscoderEdge[] = formats.flatMap((from) =>
  formats.map((to) => ({ from, to, optionsSchema: gltfOptionsSchema, content })),
);

const gltfTranscoder = defineTranscoder({
  id: 'gltf',
  edges,
  async transcode(request) {
    const { transcodeGltf } = await import('./transcode.ts');
    return transcodeGltf(request);
  },
});

/** Converts models between GLB and glTF, and compresses their meshes. */
export const gltf = definePlugin({
  meta: { name: '@zorlen/gltf-plugin' },
  presets: { default: ['transcoders.default'] },
  transcoders: { default: gltfTranscoder },
});
