/*
 * Spoils one field of a sound asset per row and expects a refusal that names its position, counted
 * from 0.
 */
import { expect, test } from 'vitest';
import { validateImplementationAssetDeclarations } from './implementation-assets.ts';

const asset = { id: 'engine', url: 'https://example.org/engine.wasm', sha256: 'a'.repeat(64) };

test.each([
  [[asset, { ...asset, id: '' }], 'implementation asset 1 requires an id.'],
  [[asset, asset], 'implementation asset 1 repeats the id "engine".'],
  [[{ ...asset, url: 'engine.wasm' }], 'implementation asset 0 requires an absolute URL.'],
  [[{ ...asset, sha256: 'A'.repeat(64) }], 'implementation asset 0 requires the SHA-256'],
])('a declaration that could never be checked is refused (%#)', (assets, message) => {
  // The unspoilt asset passes first, which shows that the refusal below comes from the change.
  validateImplementationAssetDeclarations('exchange', [asset]);
  expect(() => validateImplementationAssetDeclarations('exchange', assets)).toThrow(
    `Plugin "exchange" ${message}`,
  );
});
