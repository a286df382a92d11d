export {
  PreparationError,
  type ClosureReceipt,
  type ContainedNativeProcess,
  type DependencyFile,
  type DependencyOrigin,
  type DependencyVariant,
  type DeploymentMaker,
  type HostArchitecture,
  type InstalledFile,
  type KernelDeployment,
  type LaunchState,
  type LaunchView,
  type Libc,
  type LocalDeployment,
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
export { manifestExtensions, withNativeDeployment } from './binding/deployment.ts';
export { UnpreparedKernelError } from './binding/unprepared-kernel.ts';
export {
  createDotnetSession,
  type DotnetSessionOptions,
  type DotnetWorkerRecord,
} from './dotnet/session.ts';
export { createDotnetWorkspaceMirror } from './dotnet/workspace-mirror.ts';
export { createKernelFailures } from './kernel/failures.ts';
export { knowSources } from './kernel/found-sources.ts';
export {
  dotnetKernelOptionsSchema,
  pythonKernelOptionsSchema,
  type DotnetKernelOptions,
} from './kernel/options.ts';
export type { PythonWorkerOptions, PythonWorkerRecord } from './python/worker-options.ts';
export type { WorkspaceMirror } from './session/workspace-mirror.ts';
export { setNativeWorkerHosting, type NativeWorkerHosting } from './session/hosting.ts';
export {
  NativeProcessSession,
  type NativeSessionOptions,
  type NativeSessionRequest,
} from './session/session.ts';
export { tellPrinted } from './session/printed-lines.ts';
export {
  WorkerIssuesError,
  workerIssueSchema,
  workerResponseSchema,
} from './session/worker-issues.ts';
export { NativeWorkerReportedError } from './session/worker.ts';
