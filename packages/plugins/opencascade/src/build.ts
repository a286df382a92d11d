/*
 * Turns the wasm option into a module URL, a bindings factory and a variant label. An object leads
 * to a custom build whose bindings are imported at run time; a name leads to a built-in build,
 * after thread detection when it is "auto".
 */
import {
  builtInOcctBuild,
  detectMultiThreadSupport,
  resolveOcctModuleFactory,
  type OcctBuild,
} from '@zorlen/opencascade';
import type { KernelLogger } from '@zorlen/runtime';
import type { OpencascadeOptions } from './options.ts';

export interface ResolvedBuild extends OcctBuild {
  readonly variant: 'full' | 'multi' | 'custom';
}

/** Chooses the build of OpenCascade that the kernel runs on. */
export async function resolveWasm(
  wasm: NonNullable<OpencascadeOptions['wasm']>,
  logger: Pick<KernelLogger, 'log'>,
): Promise<ResolvedBuild> {
  if (typeof wasm === 'object') {
    const { wasmUrl, wasmBindingsUrl } = wasm;
    const bindingsFactory = resolveOcctModuleFactory(await import(wasmBindingsUrl));
    return { wasmUrl, bindingsFactory, variant: 'custom' };
  }
  // Here variant may still be "single": it takes the second branch below, which relabels it
  // "full".
  const variant = wasm === 'auto' ? selectVariant(logger) : wasm;
  return variant === 'multi'
    ? { ...builtInOcctBuild('multi'), variant }
    : { ...builtInOcctBuild('single'), variant: 'full' };
}

/**
 * Logs the reason too, since the result depends on the environment.
 */
function selectVariant(logger: Pick<KernelLogger, 'log'>): 'full' | 'multi' {
  const { supported, reason } = detectMultiThreadSupport();
  const variant = supported ? 'multi' : 'full';
  logger.log(`OpenCascade WASM variant auto-selected: ${variant} (${reason})`);
  return variant;
}
