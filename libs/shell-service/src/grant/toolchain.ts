import { existsSync } from 'node:fs';
import { basename, delimiter, dirname, isAbsolute } from 'node:path';
import { liesWithin, pathWithin, realPathOf } from '@zorlen/filesystem/location';
import { shellBaselineDenied } from './baseline.ts';

/**
 * The folders that installed tools need, by a search path. A program in "bin" mostly reads what lies beside that folder,
 * but this is opened only where tools keep to themselves.
 */
export function toolchainFolders(searchPath: string, home: string): string[] {
  // Docker has "~/.docker/bin" searched, with the person's passwords beside it.
  const closed = shellBaselineDenied(process.platform, home, process.env);
  const isClosed = (folder: string) => closed.some((path) => liesWithin(folder, path));
  const folders = searchPath
    .split(delimiter)
    .filter((folder) => isAbsolute(folder) && existsSync(folder))
    .flatMap((folder) => [folder, realPathOf(folder)])
    .map((folder) => {
      const above = dirname(folder);
      if (basename(folder) === '.bin' && basename(above) === 'node_modules') return above;
      const isTools = basename(folder) === 'bin' && isToolFolder(above, home) && !isClosed(above);
      return isTools ? above : folder;
    });
  return [...new Set(folders)].filter((folder) => !liesWithin(home, folder));
}

/** As "~/.nvm/versions/node/v26.0.0", but not the home folder, nor those in which programs keep people's data. */
function isToolFolder(folder: string, home: string): boolean {
  const way = pathWithin(home, folder);
  return way !== undefined && way.startsWith('.') && !['.local', '.config'].includes(way);
}
