/**
 * The id under which the kernel is defined and reports its issues.
 */
export const kernelId = 'zoo';
