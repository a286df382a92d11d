import type { KernelRuntime } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import { modelingPackage } from './identity.ts';
import type { Modeling } from './modeling.ts';

/** Offers the library to model code, as a whole and by its namespaces. */
export function registerJscadModules(runtime: KernelRuntime, modeling: Modeling): void {
  const { name } = modelingPackage;
  const library = { exports: modeling, package: modelingPackage };
  registerKernelModule(runtime, { ...library, name, globalName: 'jscadModeling' });
  for (const exportPath of Object.keys(modeling)) {
    registerKernelModule(runtime, { ...library, name: `${name}/${exportPath}`, exportPath });
  }
}
