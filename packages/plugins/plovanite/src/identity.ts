/**
 * The kernel's id, which `plovaniteIdentity` joins with its version.
 */
export const kernelId = 'plovanite';
