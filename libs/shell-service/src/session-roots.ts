import { chmod, lstat, mkdir, mkdtemp, readdir, realpath, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf } from '@zorlen/core';
import type { ExecutionInput, ShellProvider } from './contract.ts';

export const privateRootPrefix = 'qiv-shell-';

/** The folders that one execution has for itself. */
export interface SessionRoots {
  readonly root: string;
  readonly home: string;
  readonly temporary: string;
}

export async function createSessionRoots(
  base: string,
  platform: NodeJS.Platform = process.platform,
): Promise<SessionRoots> {
  const root = await mkdtemp(join(await realpath(base), privateRootPrefix));
  const home = join(root, 'home');
  const temporary = join(root, 'tmp');
  for (const folder of [home, temporary]) await mkdir(folder, { mode: 0o700 });
  if (platform === 'win32') {
    for (const name of ['Roaming', 'Local']) {
      await mkdir(join(home, 'AppData', name), { recursive: true });
    }
  }
  return { root, home, temporary };
}

/** Makes the folders of an execution, and has the provider know of it before anything starts. */
export async function prepareExecution(
  provider: Pick<ShellProvider, 'prepare'>,
  base: string,
  { resource, platform }: Pick<ExecutionInput, 'resource'> & { platform?: NodeJS.Platform } = {},
): Promise<{ readonly roots: SessionRoots; readonly executionId: string }> {
  const roots = await createSessionRoots(base, platform);
  const { root: privateRoot } = roots;
  try {
    const { executionId } = await provider.prepare({ privateRoot, ...(resource && { resource }) });
    return { roots, executionId };
  } catch (error) {
    await removePrivateRoot(base, privateRoot); // nobody else would
    throw error;
  }
}

/** Tells whether the folder is gone. Only one that was made by `createSessionRoots` is removed. */
export async function removePrivateRoot(base: string, root: string): Promise<boolean> {
  try {
    const isOurs =
      dirname(root) === (await realpath(base)) && basename(root).startsWith(privateRootPrefix);
    if (!isOurs) return false;
    if (!(await lstat(root)).isDirectory()) return false;
    const remove = () => rm(root, { recursive: true, maxRetries: 3 });
    await remove().catch(async () => {
      await makeWritable(root);
      await remove();
    });
    return true;
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
}

/** Go and others keep their caches in read-only folders, out of which nothing can be removed. */
async function makeWritable(folder: string): Promise<void> {
  await chmod(folder, 0o700);
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await makeWritable(join(folder, entry.name));
  }
}
