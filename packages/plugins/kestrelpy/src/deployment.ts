import { definePythonDeployment } from '@zorlen/native-kernels/deployments';
import { packagedFiles } from './packaged-files.ts';
import { kestrelpyWorker } from './worker-record.ts';

/** What is prepared for the kernel. Nothing where no manifest pins its files. */
export const kestrelpyNative = definePythonDeployment({
  package: '@zorlen/kestrelpy',
  directory: packagedFiles,
  worker: kestrelpyWorker,
  selfTestImports: ['kestrelpy'],
});
