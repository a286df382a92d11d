/*
 * Loads the WebAssembly library and makes it available to model code, with tracing if asked for.
 * Each step builds on the one before: the facade wraps the loaded library, the tracer wraps the
 * facade, and the tracer's version is registered as a module.
 */
import type { KernelRuntime } from '@zorlen/runtime';
import {
  createKernelLibraryTracer,
  createLibraryFacade,
  registerKernelModule,
  type KernelLibraryTracer,
  type LibraryTracePolicy,
} from '@zorlen/runtime/kernel-services';
import { kernelId, libraryPackage } from './identity.ts';
import { loadLibrary, type KestrelioHost, type KestrelioLibrary } from './library.ts';
import type { SmlibOptions } from './options.ts';

export interface SmlibKernelContext {
  readonly library: KestrelioLibrary;
  readonly host: KestrelioHost;
  /** Gives model code the library. */
  readonly libraryTrace: KernelLibraryTracer<KestrelioLibrary>;
}

/**
 * The pattern matches whole names at the start of a call: one that begins with Vector is skipped,
 * one that begins with Vectors is still recorded.
 */
const smlibLibraryTracePolicy: LibraryTracePolicy = {
  name: kernelId,
  // A model makes thousands of such values, each in no time.
  isRecorded: (call) => !/^(?:Vector|Location|Plane|Axis|BoundBox)\b/.test(call),
};

export async function initialize(
  { libraryTracing = 'off' }: SmlibOptions = {},
  runtime: KernelRuntime,
): Promise<SmlibKernelContext> {
  const span = runtime.tracer.startSpan('smlib.wasm-init');
  // The span ends in finally, so a load that fails doesn't leave it open.
  const loading = loadLibrary(runtime).finally(() => span.end());
  const { library: loaded, host } = await loading;
  const library = createLibraryFacade(loaded);
  const libraryTrace = createKernelLibraryTracer({
    library,
    tracer: runtime.tracer,
    mode: libraryTracing,
    policy: smlibLibraryTracePolicy,
    defaultScope: 'kernel-setup',
  });
  // Model code gets the traced exports, while the returned context holds the facade without
  // tracing.
  registerKernelModule(runtime, {
    name: libraryPackage.name,
    exports: libraryTrace.tracedLibrary,
    package: libraryPackage,
    globalName: 'kestrelio',
    settings: { setGuardSeconds: 'GUARD_SECONDS', setGuardBooleans: 'GUARD_BOOLEANS' },
  });
  runtime.logger.debug(
    `SMLib kernel initialized (kestrelio ${library.version}, libraryTracing: ${libraryTracing})`,
  );
  return { library, host, libraryTrace };
}
