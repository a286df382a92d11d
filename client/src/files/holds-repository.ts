import { joinRootedPath } from '@zorlen/core';
import type { NodeFsProviderClient } from '@zorlen/filesystem/client';

const NEAREST_LEVELS = 4; // where projects and libraries lie that somebody has copied here

/** Whether another project's history lies below a folder. That of this project doesn't have it. */
export async function holdsRepository(
  files: Pick<NodeFsProviderClient, 'readdirEntries'>,
  folder: string,
  levels = NEAREST_LEVELS,
): Promise<boolean> {
  const entries = await files.readdirEntries(folder).catch(() => []);
  if (entries.some(({ name }) => name === '.git')) return true;
  if (levels === 1) return false;
  const below = entries.filter(
    ({ name, kind }) => kind === 'dir' && !name.startsWith('.') && name !== 'node_modules',
  );
  const found = below.map(({ name }) =>
    holdsRepository(files, joinRootedPath(folder, name), levels - 1),
  );
  return (await Promise.all(found)).includes(true);
}
