import type { KernelRuntime } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import * as annotations from './interfaces/annotations.ts';
import { libraryPackage } from './identity.ts';
import type { ReplicadLibrary } from './library/load-library.ts';

/** Offers the library and the declarations of interfaces to model code. */
export function registerReplicadModule(
  runtime: Pick<KernelRuntime, 'bundler'>,
  library: ReplicadLibrary,
): void {
  registerKernelModule(runtime, {
    name: libraryPackage.name,
    exports: library,
    package: libraryPackage,
    globalName: 'replicad',
  });
  registerKernelModule(runtime, {
    name: '@zorlen/replicad/annotations',
    exports: { ...annotations },
    version: libraryPackage.version,
    globalName: 'qivReplicadAnnotations',
  });
}
