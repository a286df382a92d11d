/*
 * Tests the loading of assets and the compiling of WebAssembly against files on disk and a local
 * HTTP server. The server answers `/missing` with 404 and other paths with the same module, which
 * it labels as WebAssembly only under `/typed`.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  loadBinaryFile,
  loadTextFile,
  loadWasmBinary,
  registerAssetIntegrity,
} from './asset-files.ts';
import { compileWasmStreaming } from './wasm-compilation.ts';

const emptyModule = new Uint8Array([0, 0x61, 0x73, 0x6d, 1, 0, 0, 0]);
const server = createServer(({ url }, response) => {
  if (url === '/missing') response.writeHead(404, 'Not Here').end();
  else
    response
      .setHeader('content-type', url === '/typed' ? 'application/wasm' : 'text/plain')
      .end(emptyModule);
});
let origin: string;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the origin is known only after listening.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

test('assets are read from the disk and over the network', async () => {
  // The expected text stands in this very line.
  expect(await loadTextFile(import.meta.url)).toContain('a text of this very file');
  expect(await loadBinaryFile(`${origin}/module`)).toEqual(emptyModule);
  // An absent file, a 404 and a string that is no URL all give undefined, while `loadWasmBinary`
  // below rejects.
  for (const url of [`${import.meta.url}.missing`, `${origin}/missing`, 'nowhere']) {
    expect(await loadBinaryFile(url)).toBeUndefined();
  }
  await expect(loadWasmBinary(`${origin}/missing`)).rejects.toThrow(
    `Failed to fetch WASM binary from ${origin}/missing: 404 Not Here`,
  );
});

test('modules are compiled whatever the server calls them', async () => {
  const spans: unknown[] = [];
  const tracer = {
    startSpan: (...span: unknown[]) => {
      spans.push(span);
      return { end: () => spans.push('end') };
    },
  };
  for (const url of [`${origin}/typed`, `${origin}/untyped`]) {
    expect(await compileWasmStreaming(url, tracer)).toBeInstanceOf(WebAssembly.Module);
    // `splice(0)` also empties the list for the next URL.
    expect(spans.splice(0)).toEqual([['wasm.compile', { url }], 'end']);
  }
  // This source file is no WebAssembly, so both attempts fail and the message has to carry both
  // errors.
  await expect(compileWasmStreaming(import.meta.url)).rejects.toThrow(
    /^Failed to compile WASM module from file:.*\. Streaming error: .*\. Fallback error: /,
  );
});

test('an asset with a registered integrity is refused with other bytes', async () => {
  const url = `${origin}/changed`;
  // 32 characters have the length of a SHA-256 digest, so the value is well formed but doesn't
  // match the served bytes.
  registerAssetIntegrity(url, `sha256-${btoa('x'.repeat(32))}`);
  expect(await loadBinaryFile(url)).toBeUndefined();
});
