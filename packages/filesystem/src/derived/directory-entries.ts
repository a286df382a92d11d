import { joinRootedPath } from '@zorlen/core';
import type { DirectoryEntry, FileSystemProvider } from '@zorlen/types';

/** The entries of a folder with their kinds, also from a provider that lists only names. */
export async function readDirectoryEntries(
  provider: Pick<FileSystemProvider, 'readdir' | 'readdirEntries' | 'stat'>,
  path: string,
): Promise<DirectoryEntry[]> {
  if (provider.readdirEntries) return provider.readdirEntries(path);
  const names = await provider.readdir(path);
  return Promise.all(
    names.map(async (name) => {
      const { type, provenance } = await provider.stat(joinRootedPath(path, name));
      return { name, kind: type, ...(provenance && { provenance }) };
    }),
  );
}
