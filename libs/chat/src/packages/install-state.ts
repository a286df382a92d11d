import { isPlainRecord } from '@zorlen/core';
import { readJsonIfPresent, type PackageFiles } from './package-files.ts';
import { isInstallPath } from './package-names.ts';

/** The file lies among the packages, so that it goes when somebody deletes them. */
export const installStatePath = 'node_modules/.qiv-install.json';

/** Which archive each package was unpacked from: its digest, by install path. */
export type InstallState = ReadonlyMap<string, string>;

/** Reads what is installed. Whatever can't be read counts as nothing installed. */
export async function readState(files: PackageFiles): Promise<InstallState> {
  const record = await readJsonIfPresent(files, installStatePath).catch(() => undefined);
  const { schemaVersion, installed } = isPlainRecord(record) ? record : {};
  if (schemaVersion !== 1 || !isPlainRecord(installed)) return new Map();
  const rows = Object.entries(installed);
  if (!rows.every((row): row is [string, string] => typeof row[1] === 'string')) return new Map();
  return new Map(rows.filter(([path]) => isInstallPath(path)));
}

export function stateText(state: InstallState): string {
  return JSON.stringify({ schemaVersion: 1, installed: Object.fromEntries(state) }, null, 2);
}
