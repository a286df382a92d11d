import manifest from '../package.json' with { type: 'json' };

export const kernelId = 'manifold';

/** The library that models are written with. */
export const libraryPackage = {
  name: 'manifold-3d',
  version: manifest.dependencies['manifold-3d'],
};
