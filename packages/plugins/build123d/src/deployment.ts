import {
  pythonLaunchSet,
  pythonOptionsFromClosure,
  readPackagedDeployment,
  sealPythonClosure,
  type PythonWorkerRecord,
} from '@zorlen/native-kernels';
import { kernelId } from './identity.ts';

export const build123dWorker: PythonWorkerRecord = {
  kernelId,
  kernelName: 'build123d',
  entry: 'qiv-worker/build123d_worker.py',
  support: [
    'qiv-worker/build123d_shapes.py',
    'qiv-worker/qiv_analysis.py',
    'qiv-worker/qiv_arrays.py',
    'qiv-worker/qiv_project.py',
    'qiv-worker/qiv_protocol.py',
  ],
};

/** What is prepared for the kernel. Nothing where no manifest pins its files. */
export const build123dNative = readPackagedDeployment({
  package: '@zorlen/build123d',
  folder: new URL('..', import.meta.url),
  optionsFromClosure: pythonOptionsFromClosure(build123dWorker),
  launchSet: pythonLaunchSet(build123dWorker),
  seal: sealPythonClosure({ worker: build123dWorker, selfTestImports: ['build123d'] }),
});
