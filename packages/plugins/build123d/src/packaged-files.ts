import { findPackagedFiles } from '@zorlen/native-kernels/packaged-files';

/** Where a manifest of the kernel's programs lies that came with Qiv, if there is one. */
export const packagedFiles = findPackagedFiles('build123d');
