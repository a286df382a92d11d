import { messageOf } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import type { LibraryModule } from '../wire/engine-connection.ts';
import { KclError } from './errors.ts';

export const kclWasmUrl = import.meta.resolve('@kittycad/kcl-wasm-lib/kcl_wasm_lib_bg.wasm');

/** Loads the library of the KCL language, which is one for the whole process. */
export async function loadWasmModule({
  getCompiledWasmModule,
  tracer,
}: Pick<KernelRuntime, 'getCompiledWasmModule' | 'tracer'>): Promise<LibraryModule> {
  try {
    ensureWasmTimerGlobal();
    const library = await import('@kittycad/kcl-wasm-lib');
    const module =
      getCompiledWasmModule(kclWasmUrl) ?? (await compileWasmStreaming(kclWasmUrl, tracer));
    library.initSync({ module });
    return library;
  } catch (error) {
    throw KclError.simple('engine', `Failed to load WASM module: ${messageOf(error)}`);
  }
}

/**
 * Lets the library wait for a model that it imports. It looks for timers in a window or a worker and knows these by
 * the class of the global object; with `WorkerGlobalScope` in its place, OpenCascade's build with threads takes
 * the process for a browser and doesn't load. Model code of other kernels may have removed it since.
 */
export function ensureWasmTimerGlobal(): void {
  const scope = globalThis as { Window?: unknown };
  scope.Window ??= globalThis.constructor;
}
