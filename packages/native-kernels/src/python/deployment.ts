import type { NativeDeployment } from '../contract.ts';
import { readPackagedManifest } from '../packaged-files.ts';
import { sealPythonClosure } from './seal.ts';
import {
  pythonLaunchSet,
  pythonOptionsFromClosure,
  type PythonWorkerOptions,
  type PythonWorkerRecord,
} from './worker-options.ts';

/** What a package of a Python kernel declares. Nothing where no manifest pins its files. */
export function definePythonDeployment({
  package: owner,
  directory,
  worker,
  selfTestImports,
}: {
  readonly package: string;
  /** Where the manifest lies, if there is one. */
  readonly directory: string | undefined;
  readonly worker: PythonWorkerRecord;
  readonly selfTestImports: readonly string[];
}): NativeDeployment<PythonWorkerOptions> | undefined {
  if (directory === undefined) return undefined;
  return {
    package: owner,
    directory,
    manifest: readPackagedManifest(directory),
    optionsFromClosure: pythonOptionsFromClosure(worker),
    launchSet: pythonLaunchSet(worker),
    seal: sealPythonClosure({ worker, selfTestImports }),
  };
}
