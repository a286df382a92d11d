import type { GLTF } from '@gltf-transform/core';
import { getOwn } from '@zorlen/core';

/** Puts the bytes of buffers and images into the glTF JSON itself, in place; others keep their URIs. */
export function embedGltfResources(
  json: GLTF.IGLTF,
  resources: Readonly<Record<string, Uint8Array>>,
): GLTF.IGLTF {
  const entries: (GLTF.IBuffer | GLTF.IImage)[] = [...(json.buffers ?? []), ...(json.images ?? [])];
  for (const entry of entries) {
    if (typeof entry?.uri !== 'string') continue;
    const bytes = getOwn(resources, entry.uri) ?? getOwn(resources, fileNameOfUri(entry.uri));
    if (bytes === undefined) continue;
    entry.uri = toDataUri(bytes, 'mimeType' in entry ? entry.mimeType : undefined);
  }
  return json;
}

/** "My part.bin" stands as "My%20part.bin" in a glTF. */
export function fileNameOfUri(uri: string): string {
  try {
    return decodeURIComponent(uri);
  } catch {
    return uri; // some write names as they are
  }
}

export function toDataUri(bytes: Uint8Array, mimeType = 'application/octet-stream'): string {
  return `data:${mimeType};base64,${bytes.toBase64()}`;
}

/** The text of a glTF file that people may open. */
export function encodeGltfJson(json: GLTF.IGLTF): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify(json, undefined, 2));
}
