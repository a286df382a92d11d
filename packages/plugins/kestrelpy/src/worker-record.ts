/*
 * Names the worker's entry script and its supporting scripts, for the deployment and the kernel's
 * operations alike.
 */
import type { PythonWorkerRecord } from '@zorlen/native-kernels';
import { kernelId } from './identity.ts';

export const kestrelpyWorker: PythonWorkerRecord = {
  kernelId,
  kernelName: 'kestrelpy',
  entry: 'qiv-worker/kestrelpy_worker.py',
  support: [
    'qiv-worker/qiv_analysis.py',
    'qiv-worker/qiv_project.py',
    'qiv-worker/qiv_protocol.py',
  ],
};
