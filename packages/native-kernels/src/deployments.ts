// What packages state of their kernels' programs. The main process loads it at its start, so it loads little.

export type { NativeDeployment } from './contract.ts';
export { sealPythonClosure, type PythonSealOptions } from './python/seal.ts';
export {
  pythonLaunchSet,
  pythonOptionsFromClosure,
  type PythonWorkerOptions,
  type PythonWorkerRecord,
} from './python/worker-options.ts';
