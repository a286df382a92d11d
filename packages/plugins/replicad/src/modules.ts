import type { KernelRuntime } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import * as annotations from './interfaces/annotations.ts';
import { libraryPackage } from './identity.ts';
import type { ReplicadLibrary } from './library/replicad-library.ts';

/**
 * Offers the library and the declarations of interfaces to model code, and gives the library as models import it. All
 * models share them: what one put in the place of a function or a method, the next one would get.
 */
export function registerReplicadModule(
  runtime: Pick<KernelRuntime, 'bundler'>,
  library: ReplicadLibrary,
): Readonly<ReplicadLibrary> {
  keepMethods(library);
  const exports = Object.freeze({ ...library, setOC: keepInstance });
  registerKernelModule(runtime, {
    name: libraryPackage.name,
    exports,
    package: libraryPackage,
    globalName: 'replicad',
  });
  registerKernelModule(runtime, {
    name: '@zorlen/replicad/annotations',
    exports: Object.freeze({ ...annotations }),
    version: libraryPackage.version,
    globalName: 'qivReplicadAnnotations',
  });
  return exports;
}

/** Models that were written for a page bring their own OpenCascade, but their shapes are shown with the kernel's. */
function keepInstance(): void {}

function keepMethods(library: ReplicadLibrary): void {
  for (const member of Object.values(library)) {
    const prototype = typeof member === 'function' && (member.prototype as object | undefined);
    if (!prototype) continue;
    for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      if (typeof value === 'function') Object.defineProperty(prototype, name, { writable: false });
    }
  }
}
