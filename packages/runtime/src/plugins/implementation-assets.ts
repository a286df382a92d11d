/*
 * Walks the declared assets in order and throws at the first fault, naming plug-in and position.
 */
import type { ImplementationAsset } from '../contracts/transcoder.ts';

/** Refuses the first declaration that could never be fetched and checked. */
export function validateImplementationAssetDeclarations(
  pluginId: string,
  assets: readonly ImplementationAsset[],
): void {
  const ids = new Set<string>();
  for (const [index, { id, url, sha256 }] of assets.entries()) {
    const refuse = (fault: string): never => {
      throw new TypeError(`Plugin "${pluginId}" implementation asset ${index} ${fault}.`);
    };
    if (typeof id !== 'string' || id === '') refuse('requires an id');
    // Only earlier ids are in the set, so the second of two equal ids is refused.
    if (ids.has(id)) refuse(`repeats the id "${id}"`);
    // Parsed without a base, so 'engine.wasm' alone fails.
    if (!URL.canParse(url)) refuse('requires an absolute URL');
    if (!/^[0-9a-f]{64}$/.test(sha256)) {
      refuse('requires the SHA-256 of its bytes in lower-case hexadecimal');
    }
    ids.add(id);
  }
}
