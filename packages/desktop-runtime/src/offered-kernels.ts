import { packagedFiles as build123dFiles } from '@zorlen/build123d-plugin/packaged-files';
import { desktopKernelIds, modelExtensionsOf } from './kernel-ids.ts';

/** The kernels of this copy of Qiv. Pages are told of them. */
export const offeredKernelIds: readonly string[] = [
  ...desktopKernelIds,
  ...(build123dFiles === undefined ? [] : ['build123d']),
];

/** Those of them that have to be prepared on each computer. */
export const nativeKernelIds = offeredKernelIds.filter((id) => !desktopKernelIds.includes(id));

export const offeredModelExtensions: readonly string[] = modelExtensionsOf(offeredKernelIds);
