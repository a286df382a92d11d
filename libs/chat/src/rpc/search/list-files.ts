import { isAtOrBelow, joinRootedPath } from '@zorlen/core';
import type { ToolFileSystem, ToolIndexedFile } from '@zorlen/filesystem';
import { artifactsDirectory } from '../../artifacts/write-artifact-set.ts';

const skillsFolder = '.agents/skills';

/**
 * The files below a folder, from the index if there is one. Those that don't come from the project itself, such as
 * skills, are listed only when the folder is theirs, and so are the artifacts.
 */
export async function listFiles(files: ToolFileSystem, folder: string): Promise<ToolIndexedFile[]> {
  const found =
    (await files.indexedFiles(folder)) ??
    (await walkFiles(files, folder, includesExplicitOnly(folder)));
  return found.filter(({ path }) => isSearched(path, folder));
}

/** Exports and stored results stay for ever, and would hide the sources from whoever searches the whole project. */
export function isSearched(path: string, folder: string): boolean {
  return isAtOrBelow(folder, artifactsDirectory) || !isAtOrBelow(path, artifactsDirectory);
}

export function includesExplicitOnly(folder: string): boolean {
  return isAtOrBelow(folder, skillsFolder);
}

export async function walkFiles(
  files: ToolFileSystem,
  folder: string,
  includeExplicitOnly: boolean,
): Promise<ToolIndexedFile[]> {
  const found: ToolIndexedFile[] = [];
  for (const row of await files.readdir(folder, { contentFacts: false })) {
    const path = joinRootedPath(folder, row.name);
    if (row.type === 'file') {
      const { name: _name, type: _type, provenance: _provenance, ...facts } = row;
      found.push({ ...facts, path });
    } else if (row.traverseOnImplicitSearch !== false || includeExplicitOnly) {
      found.push(...(await walkFiles(files, path, includeExplicitOnly)));
    }
  }
  return found;
}
