/**
 * Shared by the kernel's definition and the issues it raises.
 */
export const kernelId = 'opencascade';
