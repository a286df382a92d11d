import { isAtOrBelow, joinRootedPath } from '@zorlen/core';
import type { ToolFileSystem, ToolIndexedFile } from '@zorlen/filesystem';
import { chooseFiles, type ChosenFiles } from './files-aside.ts';

const skillsFolder = '.agents/skills';

/**
 * The files below a folder that match the glob, from the index if there is one. Skills, which don't all come from the
 * project itself, are listed only when the folder is theirs. `chooseFiles` tells which other files are left out.
 */
export async function listFiles(
  files: ToolFileSystem,
  folder: string,
  glob: string,
): Promise<ChosenFiles<ToolIndexedFile>> {
  const found =
    (await files.indexedFiles(folder)) ??
    (await walkFiles(files, folder, includesExplicitOnly(folder)));
  const place = { files, folder, glob, withoutIgnoredFiles: false };
  return chooseFiles(found, ({ path }) => path, place);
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
