import { readFileSync } from 'node:fs';
import { findPackageJSON } from 'node:module';

export const kernelId = 'smlib';

const { version } = JSON.parse(
  readFileSync(findPackageJSON('@zorlen/kestrelio', import.meta.url)!, 'utf8'),
) as { readonly version: string };

/** The library that models are written with, by the name that they import. */
export const libraryPackage = { name: 'kestrelio', version };
