import { lstat, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { locate } from '../disk/location.ts';
import { FileSystemError } from '../errors.ts';

/**
 * The real path of a repository's own large-object store. A proposed folder that lies elsewhere is refused. For whoever is
 * told the folder by another process; the services host works it out itself.
 */
export async function repositoryLargeObjectStore(
  repositoryRoot: string,
  store: string,
): Promise<string> {
  const gitFolder = join(repositoryRoot, '.git');
  const git = await lstat(gitFolder).catch(() => undefined);
  if (!git?.isDirectory()) throw refused('the project has no repository of its own.');
  const own = join(await realpath(gitFolder), 'lfs', 'objects');
  const proposed = await locate(store).catch(() => undefined); // the first large object creates it
  if (proposed?.realPath === own) return own;
  throw refused("it is not the repository's own LFS object store.");
}

function refused(reason: string): FileSystemError {
  return new FileSystemError('EINVAL', `Refusing a large-object store: ${reason}`);
}
