import { readFile } from 'node:fs/promises';
import { setFlagsFromString } from 'node:v8';
import type { BundlerEngine } from './engine.ts';

const packageName = 'esbuild-wasm';

/** The engine's WebAssembly build, for a host that may start no process. It takes three times as long. */
export async function initializeInThreadBundlerEngine(): Promise<BundlerEngine> {
  const { default: engine }: { default: BundlerEngine } = await import(
    `${packageName}/lib/browser.js`
  );
  const file = new URL(import.meta.resolve(`${packageName}/esbuild.wasm`));
  const wasmModule = compileForFewRuns(await readFile(file));
  const realm = globalThis as { self?: unknown };
  realm.self = globalThis; // it is written for pages, and looks for their global object while it starts
  try {
    await engine.initialize({ wasmModule, worker: false });
  } finally {
    delete realm.self;
  }
  return engine;
}

/**
 * V8 optimizes a function of WebAssembly once it has run so many bytes, and a module keeps the number of the moment when
 * it was compiled. To optimize the engine takes longer than all that such a host ever bundles.
 */
function compileForFewRuns(binary: Buffer<ArrayBuffer>): WebAssembly.Module {
  setFlagsFromString('--wasm-tiering-budget=2147483647');
  try {
    return new WebAssembly.Module(binary); // at once, or the modules of kernels could be compiled so, too
  } finally {
    setFlagsFromString('--wasm-tiering-budget=13000000'); // V8's own
  }
}
