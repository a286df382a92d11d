/**
 * Names the kernel for its definition, layout and issues alike.
 */
export const kernelId = 'picogk';
