import { packagedFiles as kestrelpyFiles } from '@zorlen/kestrelpy-plugin/packaged-files';
import { packagedFiles as picogkFiles } from '@zorlen/picogk-plugin/packaged-files';
import { desktopKernelIds, modelExtensionsOf } from './kernel-ids.ts';

/** The kernels that have to be prepared on each computer, and can be. Some need files that came with Qiv. */
export const nativeKernelIds: readonly string[] = [
  'build123d',
  ...Object.entries({ kestrelpy: kestrelpyFiles, picogk: picogkFiles }).flatMap(([id, files]) =>
    files === undefined ? [] : [id],
  ),
];

/** The kernels of this copy of Qiv. Pages are told of them. */
export const offeredKernelIds: readonly string[] = [...desktopKernelIds, ...nativeKernelIds];

export const offeredModelExtensions: readonly string[] = modelExtensionsOf(offeredKernelIds);
