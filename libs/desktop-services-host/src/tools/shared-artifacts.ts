import { artifactsDirectory } from '@zorlen/chat';
import { assertRootedPath, isAtOrBelow } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';

/** Shows the artifacts of the project in place of those of a checkout, which has none. They can only be read there. */
export function withArtifactsOf(project: ToolFileSystem, checkout: ToolFileSystem): ToolFileSystem {
  const at = (path: string) =>
    isAtOrBelow(assertRootedPath(path), artifactsDirectory) ? project : checkout;
  return {
    ...checkout,
    exists: async (path) => at(path).exists(path),
    stat: async (path) => at(path).stat(path),
    readFile: async (path) => at(path).readFile(path),
    readBinaryFile: async (path) => at(path).readBinaryFile(path),
    readdir: async (path, options) => at(path).readdir(path, options),
    filePaths: async (path) => at(path).filePaths(path),
    indexedFiles: async (path) => at(path).indexedFiles(path),
    contentKinds: async (paths) => at(paths[0] ?? '').contentKinds(paths),
    async searchLines(search) {
      // The selected files all lie below the folder that is searched.
      const selected = await search.selectFiles();
      const files = at(selected[0]?.path ?? '');
      return files.searchLines({ ...search, selectFiles: async () => selected });
    },
  };
}
