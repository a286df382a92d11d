/*
 * Describes the Python worker of this kernel as plain data: the script that it is entered by and
 * the modules that go with it, all as paths below qiv-worker/.
 */
import type { PythonWorkerRecord } from '@zorlen/native-kernels';
import { kernelId } from './identity.ts';

export const build123dWorker: PythonWorkerRecord = {
  kernelId,
  kernelName: 'build123d',
  entry: 'qiv-worker/build123d_worker.py',
  support: [
    'qiv-worker/build123d_faults.py',
    'qiv-worker/build123d_mechanisms.py',
    'qiv-worker/build123d_meshes.py',
    'qiv-worker/build123d_shapes.py',
    'qiv-worker/build123d_snapshots.py',
    'qiv-worker/build123d_texts.py',
    'qiv-worker/ocp_vscode.py',
    'qiv-worker/qiv_analysis.py',
    'qiv-worker/qiv_arrays.py',
    'qiv-worker/qiv_project.py',
    'qiv-worker/qiv_protocol.py',
  ],
};
