import { build123dNative } from '@zorlen/build123d-plugin/deployment';
import type { NativeDeployment } from '@zorlen/native-kernels';

/**
 * The packages whose kernels are programs of their own, to be prepared on each computer. One stands here once its
 * manifest pins real files. The main process loads this too, so it may import no kernel.
 */
export const desktopNativeDeployments: readonly NativeDeployment[] = [build123dNative].filter(
  (deployment) => deployment !== undefined,
);
