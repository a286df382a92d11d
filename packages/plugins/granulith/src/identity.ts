import { version } from '@zorlen/voxels/version';

export const kernelId = 'granulith';

/** The library that models are written with, by the name that they import. */
export const libraryPackage = { name: 'granulith', version };
