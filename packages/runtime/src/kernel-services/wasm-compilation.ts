import { messageOf } from '@zorlen/core';
import type { SpanTracer } from '../contracts/kernel-runtime.ts';
import { fetchAsset, isFileUrl, loadWasmBinary } from './asset-files.ts';

/** Compiles a module while it arrives. Ask the runtime's `getCompiledWasmModule` first. */
export async function compileWasmStreaming(
  url: string,
  tracer?: SpanTracer,
): Promise<WebAssembly.Module> {
  const span = tracer?.startSpan('wasm.compile', { url });
  try {
    return await compile(url);
  } finally {
    span?.end();
  }
}

async function compile(url: string): Promise<WebAssembly.Module> {
  const compileBytes = async () => WebAssembly.compile(await loadWasmBinary(url));
  try {
    return await (isFileUrl(url) ? compileBytes() : WebAssembly.compileStreaming(fetchAsset(url)));
  } catch (streamingError) {
    // Servers that don't know the media type can't stream, and a transfer may break off.
    return compileBytes().catch((error: unknown) => {
      throw new Error(
        `Failed to compile WASM module from ${url}. Streaming error: ${messageOf(streamingError)}. Fallback error: ${messageOf(error)}`,
        { cause: error },
      );
    });
  }
}
