/**
 * Gives the kernel its id from a module without imports.
 */
export const kernelId = 'assimp';
