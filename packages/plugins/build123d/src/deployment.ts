import { definePythonDeployment } from '@zorlen/native-kernels/deployments';
import { kernelId, modelExtensions } from './identity.ts';
import { packagedFiles } from './packaged-files.ts';
import { build123dWorker } from './worker-record.ts';

/** What is prepared for the kernel: as a manifest pins it that came with Qiv, or as it is made on this computer. */
export const build123dNative = definePythonDeployment({
  package: '@zorlen/build123d',
  directory: packagedFiles,
  local: {
    kernels: { [kernelId]: { requires: ['python'], extensions: modelExtensions } },
    byteLength: 257_000_000, // the wheels of "library.lock"
    load: () => import('./make-deployment.ts'),
  },
  worker: build123dWorker,
  selfTestImports: ['build123d', 'bd_warehouse'],
});
