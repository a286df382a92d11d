/**
 * Names that the deployment and the kernel definition share, so both agree.
 */
export const kernelId = 'build123d';
export const modelExtensions = ['build123d.py', 'py'] as const;
