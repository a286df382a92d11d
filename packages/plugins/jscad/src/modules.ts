import { isPlainRecord } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import { filesModule, modelingPackage } from './identity.ts';
import type { Modeling } from './modeling.ts';
import { read } from './required-files.ts';

/** Offers the library to model code, as a whole and by its namespaces, and its readers of files. */
export function registerJscadModules(runtime: KernelRuntime, modeling: Modeling): void {
  freezeNamespaces(modeling);
  const { name } = modelingPackage;
  const library = { exports: modeling, package: modelingPackage };
  registerKernelModule(runtime, { ...library, name, globalName: 'jscadModeling' });
  for (const exportPath of Object.keys(modeling)) {
    registerKernelModule(runtime, { ...library, name: `${name}/${exportPath}`, exportPath });
  }
  registerKernelModule(runtime, { name: filesModule, exports: Object.freeze({ read }) });
}

/** All models share the library: what one put into it, the next one would get. */
function freezeNamespaces(library: object): void {
  for (const member of Object.values(library)) if (isPlainRecord(member)) freezeNamespaces(member);
  Object.freeze(library);
}
