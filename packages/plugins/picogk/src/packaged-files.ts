import { findPackagedFiles } from '@zorlen/native-kernels/packaged-files';

/** Where the manifest of the kernel's programs lies, if there is one. */
export const packagedFiles = findPackagedFiles('picogk', new URL('../deployment', import.meta.url));
