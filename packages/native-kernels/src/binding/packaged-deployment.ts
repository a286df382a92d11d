import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { NativeDeployment } from '../contract.ts';

/**
 * Reads the manifest that a package ships. Nothing as long as there is none: a kernel is offered only where it is known
 * which files it runs. Whoever delivers Qiv with files of their own names a folder for all packages in
 * QIV_NATIVE_PACKAGES.
 */
export function readPackagedDeployment<WorkerOptions>({
  folder,
  ...deployment
}: Omit<NativeDeployment<WorkerOptions>, 'manifest' | 'directory'> & {
  /** The package's own. */
  readonly folder: URL;
}): NativeDeployment<WorkerOptions> | undefined {
  const { QIV_NATIVE_PACKAGES: delivered } = process.env;
  const name = deployment.package.replace(/^.*\//, '');
  const directory = delivered ? join(delivered, name) : fileURLToPath(folder);
  const path = join(directory, 'qiv-plugin.json');
  if (!existsSync(path)) return undefined;
  return { ...deployment, directory, manifest: JSON.parse(readFileSync(path, 'utf8')) };
}
