/*
 * Fetches files by URL and passes their bytes on only if their SHA-256 digest equals the declared
 * one. `verify` and the loaders both go through `fetchAndNote`, which notes the digest for the
 * URL, so an asset that was loaded needs no fetch in a later `verify`. The reverse doesn't hold:
 * `verify` keeps no bytes, and a later `load` fetches them again.
 */
import { messageOf, sha256Hex } from '@zorlen/core';
import type { ImplementationAsset, ImplementationAssetLoader } from '../../contracts/transcoder.ts';
import { loadWasmBinary } from '../../kernel-services/asset-files.ts';
import { validateImplementationAssetDeclarations } from '../../plugins/implementation-assets.ts';
import { createSharedWork } from './shared-work.ts';

/** The files that plug-ins run but don't ship with. Nothing of them is used before its digest was checked. */
export interface ImplementationAssets {
  /** Fetches and checks what wasn't checked before. The bytes aren't kept. */
  verify(pluginId: string, assets: readonly ImplementationAsset[]): Promise<void>;
  /** Fetches and checks each asset when it is first asked for, and keeps its bytes. */
  createLoader(pluginId: string, assets: readonly ImplementationAsset[]): ImplementationAssetLoader;
  clear(): void;
}

export function createImplementationAssets(): ImplementationAssets {
  const verifiedDigests = new Map<string, string>();
  const verifiedBytes = createSharedWork<string, Uint8Array>();

  const fetchAndNote = async (pluginId: string, asset: ImplementationAsset) => {
    const bytes = await fetchVerifiedAsset(pluginId, asset);
    verifiedDigests.set(asset.url, asset.sha256);
    return bytes;
  };

  return {
    async verify(pluginId, assets) {
      for (const asset of assets) {
        // The digest is compared, not just the URL: a URL that is now declared with another digest
        // is fetched and checked again.
        if (verifiedDigests.get(asset.url) !== asset.sha256) await fetchAndNote(pluginId, asset);
      }
    },

    createLoader(pluginId, assets) {
      validateImplementationAssetDeclarations(pluginId, assets);
      return {
        async load(id) {
          const asset = assets.find((declared) => declared.id === id);
          if (!asset) throw new Error(`Unknown implementation asset ${pluginId}:${id}`);
          // Plug-ins that declare the same URL and digest share an entry. With the digest in the
          // key, bytes checked for one declaration can't serve another.
          return verifiedBytes.once(`${asset.url}\0${asset.sha256}`, () =>
            fetchAndNote(pluginId, asset),
          );
        },
      };
    },

    clear() {
      verifiedDigests.clear();
      verifiedBytes.clear();
    },
  };
}

async function fetchVerifiedAsset(
  pluginId: string,
  { id, url, sha256 }: ImplementationAsset,
): Promise<Uint8Array> {
  // The new message names the plug-in and the asset; the original error stays reachable as
  // `cause`.
  const bytes = await loadWasmBinary(url).catch((error: unknown) => {
    const message = `Failed to load implementation asset ${pluginId}:${id}: ${messageOf(error)}`;
    throw new Error(message, { cause: error });
  });
  if (sha256Hex(bytes) !== sha256) {
    throw new Error(`Implementation asset digest mismatch for ${pluginId}:${id}`);
  }
  return bytes;
}
