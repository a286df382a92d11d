import type { GeometryFile } from '../../contracts/document-protocol/values.ts';
import type { KernelOperations } from '../../contracts/kernel.ts';
import type { KernelRegistration } from '../../contracts/registrations.ts';

/** Whom a kernel is called for. */
export interface OperationOwner {
  readonly kind: 'document' | 'request';
  readonly file: GeometryFile;
  /** Absent when no kernel handles the file, or none could be chosen. */
  readonly binding: KernelBinding | undefined;
}

export interface KernelBinding {
  readonly entryPath: string;
  readonly kernel: LoadedKernel;
}

export interface LoadedKernel {
  readonly entry: KernelRegistration;
  /** Absent until the first use. A start that fails leaves it so, and the next use tries again. */
  started: { readonly operations: KernelOperations; readonly context: unknown } | undefined;
}
