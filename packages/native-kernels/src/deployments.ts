// What packages state of their kernels and the programs of these. The main process and each kernel host load it at their
// start, so it loads little.

export { withNativeDeployment } from './binding/deployment.ts';
export type { DeploymentMaker, LocalDeployment, NativeDeployment } from './contract.ts';
export {
  defineDotnetKernelAdopter,
  type DotnetClosureLayout,
  type DotnetWorkerOptions,
} from './dotnet/adopter.ts';
export { pythonKernelOptionsSchema } from './kernel/options.ts';
export { readPackagedManifest } from './packaged-files.ts';
export { definePythonDeployment } from './python/deployment.ts';
export type { PythonWorkerOptions, PythonWorkerRecord } from './python/worker-options.ts';
