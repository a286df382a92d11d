export const kernelId = 'manifold';

/** The library that models are written with. It exports no "package.json" to read this from. */
export const libraryPackage = { name: 'manifold-3d', version: '3.5.4' };
