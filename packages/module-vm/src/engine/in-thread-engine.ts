import { readFile } from 'node:fs/promises';
import type { BundlerEngine } from './engine.ts';

const packageName = 'esbuild-wasm';

/** The engine's WebAssembly build, for a host that may start no process. It takes three times as long. */
export async function initializeInThreadBundlerEngine(): Promise<BundlerEngine> {
  const { default: engine }: { default: BundlerEngine } = await import(
    `${packageName}/lib/browser.js`
  );
  const file = new URL(import.meta.resolve(`${packageName}/esbuild.wasm`));
  const wasmModule = await WebAssembly.compile(await readFile(file));
  const realm = globalThis as { self?: unknown };
  realm.self = globalThis; // it is written for pages, and looks for their global object while it starts
  try {
    await engine.initialize({ wasmModule, worker: false });
  } finally {
    delete realm.self;
  }
  return engine;
}
