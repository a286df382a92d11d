export {
  createBundlerModuleVm,
  type BundleRequest,
  type ModuleVm,
  type ModuleVmOptions,
} from './module-vm.ts';
export type { VmFileSystem } from './vm-file-system.ts';
