import { messageOf } from '@zorlen/core';
import type { KernelModuleFactory, KernelModuleOptions, RawModule } from '@zorlen/nurbs-kernel';
import type { KernelOptions } from './module-options.ts';

/** Starts the kernel from what the host has of it. Without anything, the kernel loads its own file. */
export async function _createModule(
  factory: KernelModuleFactory,
  { locateFile, instantiateWasm, wasmModule, wasmBinary }: KernelOptions,
): Promise<RawModule> {
  const options: KernelModuleOptions = {
    ...(locateFile && { locateFile }),
    ...(instantiateWasm && { instantiateWasm }),
  };
  if (!wasmModule && !wasmBinary) return factory(options);
  // The factory would wait for ever for an instance that can't be made.
  const { promise: failed, reject } = Promise.withResolvers<never>();
  const created = factory({
    ...options,
    instantiateWasm(imports, done) {
      void instantiate({ wasmModule, wasmBinary }, imports, done).catch(reject);
      return {};
    },
  });
  return Promise.race([created, failed]);
}

async function instantiate(
  { wasmModule, wasmBinary }: Pick<KernelOptions, 'wasmModule' | 'wasmBinary'>,
  imports: WebAssembly.Imports,
  done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void,
): Promise<void> {
  try {
    const module = wasmModule ?? (await WebAssembly.compile(wasmBinary!));
    done(await WebAssembly.instantiate(module, imports), module);
  } catch (cause) {
    throw new Error(`the kernel could not be instantiated (${messageOf(cause)})`, { cause });
  }
}
