// What packages state of their kernels' programs. The main process loads it at its start, so it loads little.

export type { DeploymentMaker, LocalDeployment, NativeDeployment } from './contract.ts';
export {
  defineDotnetKernelAdopter,
  type DotnetClosureLayout,
  type DotnetWorkerOptions,
} from './dotnet/adopter.ts';
export { readPackagedManifest } from './packaged-files.ts';
export { definePythonDeployment } from './python/deployment.ts';
export type { PythonWorkerOptions, PythonWorkerRecord } from './python/worker-options.ts';
