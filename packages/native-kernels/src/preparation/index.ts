// What makes kernels ready. Kernel hosts never load it: they only run what is there.

export { readManagedPreparation, type ManagedPreparation } from '../acquisition/settings.ts';
export { parsePluginDeployment } from '../manifest/plugin-deployment.ts';
export { assertRepaired } from './assert-repaired.ts';
export type { DependencyDescription } from './describe.ts';
export type { GarbageSummary } from './garbage.ts';
export {
  createPreparationHost,
  type PreparationHost,
  type PreparationHostOptions,
  type PreparationRequest,
} from './host.ts';
export { preparationPluginOf, selectionOfKernel, UnknownNativeKernelError } from './plugin.ts';
export type { VerifyReport } from './repair.ts';
