import { build123dNative } from '@zorlen/build123d-plugin/deployment';
import { kestrelpyNative } from '@zorlen/kestrelpy-plugin/deployment';
import type { NativeDeployment } from '@zorlen/native-kernels';
import { picogkNative } from '@zorlen/picogk-plugin/deployment';

/**
 * The packages whose kernels are programs of their own, to be prepared on each computer. One stands here once its
 * manifest pins real files. The main process loads this too, so it may import no kernel.
 */
export const desktopNativeDeployments: readonly NativeDeployment[] = [
  build123dNative,
  kestrelpyNative,
  picogkNative,
].filter((deployment) => deployment !== undefined);
