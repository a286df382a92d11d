import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  pythonLaunchSet,
  pythonOptionsFromClosure,
  sealPythonClosure,
  type NativeDeployment,
  type PythonWorkerOptions,
} from '@zorlen/native-kernels/deployments';
import { packagedFiles } from './packaged-files.ts';
import { build123dWorker } from './worker-record.ts';

/** What is prepared for the kernel. Nothing where no manifest pins its files. */
export const build123dNative = packagedFiles === undefined ? undefined : readFrom(packagedFiles);

function readFrom(directory: string): NativeDeployment<PythonWorkerOptions> {
  return {
    package: '@zorlen/build123d',
    directory,
    manifest: JSON.parse(readFileSync(join(directory, 'qiv-plugin.json'), 'utf8')),
    optionsFromClosure: pythonOptionsFromClosure(build123dWorker),
    launchSet: pythonLaunchSet(build123dWorker),
    seal: sealPythonClosure({ worker: build123dWorker, selfTestImports: ['build123d'] }),
  };
}
