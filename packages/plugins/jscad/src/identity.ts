import manifest from '@jscad/modeling/package.json' with { type: 'json' };

export const kernelId = 'jscad';

/** The library that models are written with. */
export const modelingPackage = { name: manifest.name, version: manifest.version };
