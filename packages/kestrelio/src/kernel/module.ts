import { createKernelModule, signatures } from '@zorlen/nurbs-kernel';
import { _createModule } from './create-module.ts';
import { kernelOptions } from './module-options.ts';
import { namespaced } from './namespaces.ts';

/** The kernel as it comes, with its files in memory. */
export const module = await _createModule(createKernelModule, kernelOptions);

/** The kernel's calls and enumerations. */
export const k = namespaced(module, signatures);

/** The same calls: other kernels have some of them in a layer of their own. */
export const ext = k;
