/** The kernels that the hosts offer, in their order, for processes that load none of them. */
export const desktopKernelIds: readonly string[] = ['opencascade', 'jscad', 'replicad'];
