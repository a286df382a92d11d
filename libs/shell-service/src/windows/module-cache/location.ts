// Where the caches lie: one folder for each PowerShell, with a file that only the host writes.

import { lstat, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { renameOver } from '@zorlen/filesystem/atomic-write';

/** The folder of the caches lies beside the private folders of launches, but is never named like one. */
export const powerShellModuleCacheStore = 'qiv-powershell-cache';
export const powerShellModuleCacheFile = 'ModuleAnalysisCache';

/** A cache takes some 2 MB for a computer full of modules. */
const maximumBytes = 64 * 1024 * 1024;

export interface PowerShellModuleCache {
  readonly directory: string;
  readonly file: string;
}

export function powerShellModuleCacheLocation(
  store: string,
  { digest }: { readonly digest: string },
): PowerShellModuleCache {
  const directory = join(store, digest);
  return { directory, file: join(directory, powerShellModuleCacheFile) };
}

export async function builtPowerShellModuleCache({
  file,
}: PowerShellModuleCache): Promise<boolean> {
  return isPlainFile(file);
}

/** Takes what a contained PowerShell has written into the store. Tells whether a cache is there afterwards. */
export async function adoptPowerShellModuleCache(
  written: string,
  cache: PowerShellModuleCache,
): Promise<boolean> {
  if (!(await isPlainFile(written))) return false;
  const store = dirname(cache.directory);
  let staging: string | undefined;
  try {
    await mkdir(store, { recursive: true });
    staging = await mkdtemp(join(store, `${basename(cache.directory)}.`));
    // Copied, since the file itself belongs to the sandbox's account, which could go on changing it.
    const bytes = await readFile(written);
    await writeFile(join(staging, basename(cache.file)), bytes, { flag: 'wx' });
    if (!(await builtPowerShellModuleCache(cache))) {
      await rm(cache.directory, { recursive: true, force: true }); // left by a build that was interrupted
    }
    await renameOver(staging, cache.directory);
    return true;
  } catch {
    if (staging !== undefined) {
      await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    }
    return builtPowerShellModuleCache(cache); // another host may have been faster
  }
}

async function isPlainFile(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => undefined);
  return stats !== undefined && stats.isFile() && stats.size > 0 && stats.size <= maximumBytes;
}
