import manifest from '@jscad/modeling/package.json' with { type: 'json' };

export const kernelId = 'jscad';

/** What reads the files for which models call `require`. */
export const filesModule = '@zorlen/jscad/files';

/** The library that models are written with. */
export const modelingPackage = { name: manifest.name, version: manifest.version };
