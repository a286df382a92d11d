export {
  createBundlerModuleVm,
  type BundleRequest,
  type ModuleVm,
  type ModuleVmOptions,
} from './module-vm.ts';
export { PackageArtifactCache } from './packages/package-artifact-cache.ts';
export { readProjectPackages, type ProjectPackages } from './packages/project-packages.ts';
export type { PackageIssue } from './packages/package-issue.ts';
export type { VmFileSystem } from './vm-file-system.ts';
