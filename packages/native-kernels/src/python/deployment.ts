import type { LocalDeployment, NativeDeployment } from '../contract.ts';
import { readPackagedManifest } from '../packaged-files.ts';
import { sealPythonClosure } from './seal.ts';
import {
  pythonLaunchSet,
  pythonOptionsFromClosure,
  type PythonWorkerOptions,
  type PythonWorkerRecord,
} from './worker-options.ts';

interface PythonDeployment {
  readonly package: string;
  /** Where the manifest lies, if there is one. */
  readonly directory: string | undefined;
  /** Makes one on this computer. */
  readonly local?: LocalDeployment;
  readonly worker: PythonWorkerRecord;
  readonly selfTestImports: readonly string[];
}

/** What a package of a Python kernel declares. Nothing where no manifest pins its files, and none can be made. */
export function definePythonDeployment(
  declared: PythonDeployment & { readonly local: LocalDeployment },
): NativeDeployment<PythonWorkerOptions>;
export function definePythonDeployment(
  declared: PythonDeployment,
): NativeDeployment<PythonWorkerOptions> | undefined;
export function definePythonDeployment({
  package: owner,
  directory,
  local,
  worker,
  selfTestImports,
}: PythonDeployment): NativeDeployment<PythonWorkerOptions> | undefined {
  const common = {
    package: owner,
    optionsFromClosure: pythonOptionsFromClosure(worker),
    launchSet: pythonLaunchSet(worker),
    seal: sealPythonClosure({ worker, selfTestImports }),
  };
  if (directory !== undefined) {
    return { ...common, directory, manifest: readPackagedManifest(directory) };
  }
  return local && { ...common, local, manifest: { kernels: local.kernels } };
}
