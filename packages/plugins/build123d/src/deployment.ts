import { definePythonDeployment } from '@zorlen/native-kernels/deployments';
import { packagedFiles } from './packaged-files.ts';
import { build123dWorker } from './worker-record.ts';

/** What is prepared for the kernel. Nothing where no manifest pins its files. */
export const build123dNative = definePythonDeployment({
  package: '@zorlen/build123d',
  directory: packagedFiles,
  worker: build123dWorker,
  selfTestImports: ['build123d'],
});
