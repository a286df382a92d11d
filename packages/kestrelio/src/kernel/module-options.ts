import type { KernelModuleOptions } from '@zorlen/nurbs-kernel';

export interface KernelOptions extends KernelModuleOptions {
  /** The kernel's WebAssembly, compiled by the host. */
  wasmModule?: WebAssembly.Module | undefined;
  /** The bytes of its WebAssembly file. */
  wasmBinary?: Uint8Array<ArrayBuffer> | undefined;
}

/**
 * How the kernel is to be started. It starts when the package is loaded, so a host fills this in first
 * and then imports the package.
 */
export const kernelOptions: KernelOptions = {};
