import type { GLTF } from '@gltf-transform/core';
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { zorlenTopologyExtension } from '@zorlen/types';
import type { CadTopologyPayload } from './cad-topology.ts';
import { parseChunk, splitGlb, writeGlbJson, type GlbChunks } from './glb-chunks.ts';
import type { GlbScene } from './glb-scene.ts';

/** The scene with the payload in a buffer view of its own. Its nodes and primitives carry the extras. */
export function withCadTopology(scene: GlbScene, payload: CadTopologyPayload): GlbScene {
  const view = { key: 'topology', data: encodeTopology(payload) };
  return {
    ...scene,
    extraBufferViews: [...(scene.extraBufferViews ?? []), view],
    extensions: (bufferViews) => ({
      ...scene.extensions?.(bufferViews),
      [zorlenTopologyExtension]: topologyReference(bufferViews[view.key]),
    }),
  };
}

/**
 * Adds the payload that `derive` makes of the file's JSON, without touching its binary data. Bytes that are
 * no GLB, that have a topology or that give none come back as they are.
 */
export function addCadTopology(
  glb: Uint8Array,
  derive: (json: GLTF.IGLTF) => CadTopologyPayload | undefined,
): Uint8Array {
  const chunks = splitGlb(glb);
  const json = chunks && (parseChunk(chunks.json) as GLTF.IGLTF);
  if (!isPlainRecord(json)) return glb;
  const { extensions = {}, extensionsUsed = [] } = json;
  if (Object.hasOwn(extensions, zorlenTopologyExtension)) return glb;
  const payload = derive(json);
  if (payload === undefined) return glb;
  return writeGlbJson(glb, {
    ...json,
    extensions: { ...extensions, [zorlenTopologyExtension]: payload },
    extensionsUsed: [...new Set([...extensionsUsed, zorlenTopologyExtension])],
  });
}

/** The payload in a buffer view of the file, or nothing when it has none that can be read. */
export function readCadTopology({ json, bin }: GlbChunks): PlainRecord | undefined {
  const reference = memberOf(memberOf(json, 'extensions'), zorlenTopologyExtension);
  const index = memberOf(reference, 'topologyBufferView');
  const views = memberOf(json, 'bufferViews');
  const view = Array.isArray(views) && typeof index === 'number' ? views[index] : undefined;
  const start = memberOf(view, 'byteOffset') ?? 0;
  const length = memberOf(view, 'byteLength');
  if (typeof start !== 'number' || typeof length !== 'number') return undefined;
  return decodeTopology(bin?.subarray(start, start + length));
}

export function topologyReference(topologyBufferView: number | undefined) {
  return { schemaVersion: 1, encoding: 'application/json', topologyBufferView };
}

export function encodeTopology(payload: unknown): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(payload));
}

/** The payload in the bytes, or nothing when they hold no JSON object. */
export function decodeTopology(bytes: Uint8Array | undefined): PlainRecord | undefined {
  try {
    const payload = bytes && parseChunk(bytes);
    return isPlainRecord(payload) ? payload : undefined;
  } catch {
    return undefined;
  }
}

function memberOf(value: unknown, key: string): unknown {
  return isPlainRecord(value) ? getOwn(value, key) : undefined;
}
