import { packagedFiles as build123dFiles } from '@zorlen/build123d-plugin/packaged-files';
import { packagedFiles as kestrelpyFiles } from '@zorlen/kestrelpy-plugin/packaged-files';
import { packagedFiles as picogkFiles } from '@zorlen/picogk-plugin/packaged-files';
import { desktopKernelIds, modelExtensionsOf } from './kernel-ids.ts';

/** The kernels that have to be prepared on each computer, and can be. */
export const nativeKernelIds: readonly string[] = Object.entries({
  build123d: build123dFiles,
  kestrelpy: kestrelpyFiles,
  picogk: picogkFiles,
}).flatMap(([id, files]) => (files === undefined ? [] : [id]));

/** The kernels of this copy of Qiv. Pages are told of them. */
export const offeredKernelIds: readonly string[] = [...desktopKernelIds, ...nativeKernelIds];

export const offeredModelExtensions: readonly string[] = modelExtensionsOf(offeredKernelIds);
