export const kernelId = 'build123d';
