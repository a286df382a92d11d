import type { KernelRuntime } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import {
  box,
  capsule,
  gyroid,
  intersect,
  offset,
  smoothUnion,
  sphere,
  subtract,
  union,
} from '@zorlen/voxels';
import { libraryPackage } from './identity.ts';

const lattice = { gyroid };
const shapes = { box, capsule, intersect, offset, smoothUnion, sphere, subtract, union };

/** Offers the library to model code, as a whole and by its parts. */
export function registerGranulithModules(runtime: KernelRuntime): void {
  const { name } = libraryPackage;
  // A global name stays with its module, also when others come between.
  for (const [module, globalName, exports] of [
    [name, 'granulith0', { ...shapes, ...lattice }],
    [`${name}/lattice`, 'granulith1', lattice],
    [`${name}/shapes`, 'granulith3', shapes],
  ] as const) {
    Object.freeze(exports); // all models share them
    registerKernelModule(runtime, { name: module, exports, package: libraryPackage, globalName });
  }
}
