import type { KernelRuntime } from '@zorlen/runtime';
import type { OcctBuild } from './builds.ts';
import { activateOccParallelism, initOcct } from './init-occt.ts';
import type { OpenCascadeInstance } from './instance.ts';

export interface KernelOcctBuild extends OcctBuild {
  /** "multi" works with several threads. */
  readonly variant: string;
}

/** Starts a build with what the host has compiled of it. What the build writes goes to the kernel's log. */
export async function startOcctForKernel(
  { variant, ...build }: KernelOcctBuild,
  { getCompiledWasmModule, logger, tracer }: KernelRuntime,
): Promise<OpenCascadeInstance> {
  const oc = await initOcct({
    ...build,
    compiledModule: getCompiledWasmModule(build.wasmUrl),
    tracer,
    onOutput: (text) => logger.trace('OCJS stdout', { data: { text } }),
    onError: (text) => logger.warn('OCJS stderr', { data: { text } }),
  });
  if (variant === 'multi') activateOccParallelism(oc);
  return oc;
}
