import { buildGltf } from './build-gltf.ts';
import { assembleGlb } from './glb-chunks.ts';
import type { GlbScene } from './glb-scene.ts';
import { encodeGltfJson, toDataUri } from './gltf-resources.ts';

/**
 * Writes the scene as a GLB. Wrong geometry, placements, materials and component ids are refused with a
 * `TypeError`, what 32-bit lengths can't address with a `RangeError`.
 */
export function writeGlb(scene: GlbScene): Uint8Array<ArrayBuffer> {
  const { json, byteLength, writeBin } = buildGltf(scene);
  scene.checkpoint?.();
  return assembleGlb(json, byteLength, writeBin);
}

/** Writes the scene as glTF JSON that holds its binary data. */
export function writeGltfJson(scene: GlbScene): Uint8Array<ArrayBuffer> {
  const { json, byteLength, writeBin } = buildGltf(scene);
  scene.checkpoint?.();
  const bin = new Uint8Array(byteLength);
  writeBin(bin, 0);
  for (const buffer of json.buffers ?? []) buffer.uri = toDataUri(bin);
  return encodeGltfJson(json);
}

/** The GLB of a model without geometry. */
export function createEmptyGlb(): Uint8Array<ArrayBuffer> {
  return writeGlb({ nodes: [] });
}

/** The glTF JSON of a model without geometry. */
export function createEmptyGltf(): Uint8Array<ArrayBuffer> {
  return writeGltfJson({ nodes: [] });
}
