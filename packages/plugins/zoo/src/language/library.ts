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
    provideWasmTimerGlobal();
    const library = await import('@kittycad/kcl-wasm-lib');
    const module =
      getCompiledWasmModule(kclWasmUrl) ?? (await compileWasmStreaming(kclWasmUrl, tracer));
    library.initSync({ module });
    explainPanics();
    return library;
  } catch (error) {
    throw KclError.simple('engine', `Failed to load WASM module: ${messageOf(error)}`);
  }
}

let explainsPanics = false;

/**
 * A panic of the library ends the process with an error that only says "unreachable". The library has printed the
 * reason just before, so this puts it into the error, by which clients tell why the process has ended.
 */
function explainPanics(): void {
  if (explainsPanics) return;
  explainsPanics = true;
  let reason = '';
  const print = console.error;
  console.error = (...values: unknown[]) => {
    reason = panic.exec(String(values[0]))?.groups?.['reason'] ?? reason;
    print(...values);
  };
  process.on('uncaughtExceptionMonitor', (error) => {
    if (!reason || error.message !== 'unreachable') return;
    error.message = `KCL's library failed at this model (${reason})`;
  });
}

/** "panicked at args.rs:86:18:", and the reason in the next line. */
const panic = /^panicked at .*\n(?:internal error: entered unreachable code: )?(?<reason>.+)/;

/**
 * Lets the library wait for what a model imports. It looks for timers in a window or a worker and knows these by
 * the class of the global object; with `WorkerGlobalScope` in its place, OpenCascade's build with threads takes
 * the process for a browser and doesn't load. The class stands behind the global object, since the runtime empties
 * that of new names after each script, and the library looks again up to five seconds after a model was built.
 */
function provideWasmTimerGlobal(): void {
  const behind = Object.getPrototypeOf(globalThis) as { Window?: unknown };
  behind.Window = globalThis.constructor;
}
