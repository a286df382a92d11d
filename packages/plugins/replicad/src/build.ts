/*
 * Turns the "wasm" option into the address of a binary and the factory for its bindings. An object
 * brings its own bindings, which are imported at once; "auto" asks whether threads are supported,
 * and any other string names a built-in build. A trace span surrounds the choice.
 */
import {
  builtInOcctBuild,
  detectMultiThreadSupport,
  resolveOcctModuleFactory,
  type OcctBuild,
} from '@zorlen/opencascade';
import type { KernelRuntime } from '@zorlen/runtime';
import type { ReplicadOptions } from './options.ts';

export interface ResolvedBuild extends OcctBuild {
  readonly variant: 'single' | 'multi' | 'custom';
}

/** Chooses the build of OpenCascade that the library runs on. */
export async function resolveWasm(
  wasm: NonNullable<ReplicadOptions['wasm']>,
  { logger, tracer }: Pick<KernelRuntime, 'logger' | 'tracer'>,
): Promise<ResolvedBuild> {
  // The span records what was asked for, so it may say "auto" where the result says "multi".
  const requested = typeof wasm === 'string' ? wasm : 'custom';
  const span = tracer.startSpan('replicad.resolve-bindings', { variant: requested });
  try {
    if (typeof wasm === 'object') {
      const { wasmUrl, wasmBindingsUrl } = wasm;
      const bindingsFactory = resolveOcctModuleFactory(await import(wasmBindingsUrl));
      return { wasmUrl, bindingsFactory, variant: 'custom' };
    }
    const variant = wasm === 'auto' ? selectVariant(logger) : wasm;
    return { ...builtInOcctBuild(variant), variant };
  } finally {
    // Runs also when the import of custom bindings rejects.
    span.end();
  }
}

function selectVariant(logger: Pick<KernelRuntime['logger'], 'log'>): 'single' | 'multi' {
  const { supported, reason } = detectMultiThreadSupport();
  const variant = supported ? 'multi' : 'single';
  logger.log(`Replicad WASM variant auto-selected: ${variant} (${reason})`);
  return variant;
}
