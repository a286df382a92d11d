import type { BindingsFactory } from './instance.ts';

export interface OcctBuild {
  readonly wasmUrl: string;
  readonly bindingsFactory: BindingsFactory;
}

/** The builds that come with the application. "multi" meshes on several threads. */
export function builtInOcctBuild(variant: 'single' | 'multi'): OcctBuild {
  return variant === 'multi'
    ? {
        wasmUrl: import.meta.resolve('replicad-opencascadejs/multi/wasm'),
        bindingsFactory: async (options) =>
          (await import('./multi/init.ts')).createInstance(options),
      }
    : {
        wasmUrl: import.meta.resolve('replicad-opencascadejs/wasm'),
        bindingsFactory: async (options) =>
          (await import('./single/init.ts')).createInstance(options),
      };
}

/** Whether a multi-threaded build can run, and why or why not. */
export function detectMultiThreadSupport(): {
  readonly supported: boolean;
  readonly reason: string;
} {
  if (typeof SharedArrayBuffer !== 'function') {
    return { supported: false, reason: 'threads have no shared memory' };
  }
  const { crossOriginIsolated } = globalThis as { crossOriginIsolated?: boolean };
  return crossOriginIsolated === true
    ? { supported: true, reason: 'threads share memory' }
    : { supported: false, reason: 'not isolated from other origins' };
}

/** What a module that loads a build of someone's own exports for that. */
export function resolveOcctModuleFactory(module: unknown): BindingsFactory {
  const factory = (module as { readonly default?: unknown } | undefined)?.default;
  if (typeof factory !== 'function') {
    throw new TypeError(
      'The OpenCascade bindings module must export by default the function that loads the build.',
    );
  }
  return factory as BindingsFactory;
}
