import { builtInOcctBuild } from '@zorlen/opencascade';
import { kernelOptions } from '@zorlen/kestrelio/kernel-options';
import type { KernelRuntime } from '@zorlen/runtime';

export type KestrelioLibrary = typeof import('@zorlen/kestrelio');
/** The kernel's calls, and the owners of its objects. */
export type KestrelioHost = typeof import('@zorlen/kestrelio/host');

/** The library starts its kernel as it loads, once in a process. */
export async function loadLibrary({
  getCompiledWasmModule,
}: Pick<KernelRuntime, 'getCompiledWasmModule'>): Promise<{
  readonly library: KestrelioLibrary;
  readonly host: KestrelioHost;
}> {
  kernelOptions.wasmModule ??= getCompiledWasmModule(builtInOcctBuild('single').wasmUrl);
  const library = await import('@zorlen/kestrelio');
  return { library, host: await import('@zorlen/kestrelio/host') };
}
