import packageFile from '../package.json' with { type: 'json' };

/** Of the library, as in "0.1.0". */
export const version: string = packageFile.version;
