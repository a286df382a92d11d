export {
  PreparationError,
  type ClosureReceipt,
  type ContainedNativeProcess,
  type DependencyFile,
  type DependencyOrigin,
  type DependencyVariant,
  type HostArchitecture,
  type InstalledFile,
  type KernelDeployment,
  type LaunchState,
  type LaunchView,
  type Libc,
  type NativeDeployment,
  type NativeLaunch,
  type NativeProcessEnd,
  type NativeResourceFile,
  type PluginDeploymentManifest,
  type PreparationErrorCode,
  type PreparationPhase,
  type PreparationPlugin,
  type PreparationProgress,
  type PreparationRefusal,
  type PreparationState,
  type SealInput,
  type SealStep,
  type VariantTarget,
} from './contract.ts';
export { bindNativeKernel, type BoundKernel, type NativeKernelOptions } from './binding/bind.ts';
export { installNativeKernels } from './binding/closure-resolver.ts';
export {
  manifestExtensions,
  nativeDeploymentOf,
  withNativeDeployment,
} from './binding/deployment.ts';
export { UnpreparedKernelError } from './binding/unprepared-kernel.ts';
export {
  defineDotnetKernelAdopter,
  type DotnetClosureLayout,
  type DotnetWorkerOptions,
} from './dotnet/adopter.ts';
export {
  createDotnetSession,
  type DotnetSessionOptions,
  type DotnetWorkerRecord,
} from './dotnet/session.ts';
export { pyprojectPath, pythonLibraryVersionMismatches } from './python/library-pins.ts';
export { sealPythonClosure, type PythonSealOptions } from './python/seal.ts';
export {
  createPythonSession,
  PythonWorkerError,
  type PythonIssue,
  type PythonSession,
} from './python/session.ts';
export {
  pythonLaunchSet,
  pythonOptionsFromClosure,
  type PythonWorkerOptions,
  type PythonWorkerRecord,
} from './python/worker-options.ts';
export { createPythonWorkspaceMirror, type WorkspaceMirror } from './python/workspace-mirror.ts';
export { runtimeDamaged } from './sandbox/verify-resources.ts';
export { setNativeWorkerHosting, type NativeWorkerHosting } from './session/hosting.ts';
export {
  NativeProcessSession,
  type NativeSessionOptions,
  type NativeSessionRequest,
} from './session/session.ts';
export { NativeWorkerReportedError } from './session/worker.ts';
