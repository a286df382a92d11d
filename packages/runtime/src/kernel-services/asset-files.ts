import { readFile } from 'node:fs/promises';
import { asBuffer } from '@zorlen/core';

const integrityByUrl = new Map<string, string>();

/** Lets the asset be fetched only as the bytes that this value names ("sha256-…"). For kernels whose assets lie on a server. */
export function registerAssetIntegrity(url: string, integrity: string): void {
  integrityByUrl.set(url, integrity);
}

export function fetchAsset(url: string): Promise<Response> {
  const integrity = integrityByUrl.get(url);
  return fetch(url, integrity === undefined ? {} : { integrity });
}

/** The bytes of a WebAssembly file or another asset, from the disk or over the network. */
export async function loadWasmBinary(url: string): Promise<Uint8Array<ArrayBuffer>> {
  if (isFileUrl(url)) return asBuffer(await readFile(new URL(url)));
  const response = await fetchAsset(url);
  if (!response.ok) {
    throw new Error(
      `Failed to fetch WASM binary from ${url}: ${response.status} ${response.statusText}`,
    );
  }
  return new Uint8Array(await response.arrayBuffer());
}

/** `fetch` reads no files. */
export function isFileUrl(url: string): boolean {
  return url.startsWith('file:');
}

/** The file's bytes, or nothing when it can't be loaded. */
export async function loadBinaryFile(url: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
  try {
    return await loadWasmBinary(url);
  } catch {
    return undefined;
  }
}

export async function loadTextFile(url: string): Promise<string | undefined> {
  const bytes = await loadBinaryFile(url);
  return bytes && new TextDecoder().decode(bytes);
}
