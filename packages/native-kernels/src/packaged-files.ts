// Stands alone, since the main process asks it at its start.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const manifestName = 'qiv-plugin.json';

/**
 * The folder with a package's manifest and the files that it ships. Nothing where there is no manifest: a kernel runs
 * only programs that are known. Whoever delivers Qiv with programs of their own names a folder for all packages in
 * QIV_NATIVE_PACKAGES.
 */
export function findPackagedFiles(name: string, own?: URL): string | undefined {
  const { QIV_NATIVE_PACKAGES: delivered } = process.env;
  const folder = delivered ? join(delivered, name) : own && fileURLToPath(own);
  return folder !== undefined && existsSync(join(folder, manifestName)) ? folder : undefined;
}

export function readPackagedManifest(folder: string): unknown {
  return JSON.parse(readFileSync(join(folder, manifestName), 'utf8'));
}
