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
export { createRemoteWorkers } from './hosting/remote-workers.ts';
export { setNativeWorkerHosting, type NativeWorkerHosting } from './session/hosting.ts';
export {
  NativeProcessSession,
  type NativeSessionOptions,
  type NativeSessionRequest,
} from './session/session.ts';
export { NativeWorkerReportedError } from './session/worker.ts';
