/*
 * Reads the name and version of the installed replicad package from its own package.json, once,
 * while the module loads.
 */
import { readFileSync } from 'node:fs';
import { findPackageJSON } from 'node:module';

export const kernelId = 'replicad';

const { name, version } = JSON.parse(
  readFileSync(findPackageJSON('replicad', import.meta.url)!, 'utf8'),
) as { readonly name: string; readonly version: string };

/** The library that models are written with. */
export const libraryPackage = { name, version };
