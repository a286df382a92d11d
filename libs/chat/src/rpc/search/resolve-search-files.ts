import type { ToolFileSystem, ToolSearchedFile } from '@zorlen/filesystem';
import { globMatcher } from './glob-matcher.ts';
import { withoutFilesAside } from './files-aside.ts';
import { includesExplicitOnly, walkFiles } from './list-files.ts';

/** What a search reads, and up to which size. */
export interface SearchedFiles {
  readonly maxFileBytes?: number;
  readonly selectFiles: () => Promise<readonly ToolSearchedFile[]>;
}

/** Larger files are searched only when the search names them. */
const maxGrepFileBytes = 4 * 1024 * 1024;

/**
 * Chooses the files of a search by their names alone. Their sizes and kinds show when they are read: asking for them
 * before takes several times as long as the search.
 */
export async function resolveSearchFiles(
  files: ToolFileSystem,
  basePath: string,
  glob?: string,
): Promise<SearchedFiles> {
  const isWanted = glob === undefined ? () => true : globMatcher(glob);
  if (basePath !== '' && !(await files.stat(basePath)).isDirectory) {
    const named = isWanted(basePath) ? [{ path: basePath, contentKind: 'text' } as const] : [];
    return { selectFiles: async () => named };
  }
  return {
    maxFileBytes: maxGrepFileBytes,
    selectFiles: async () =>
      (await filePathsBelow(files, basePath, glob)).filter(isWanted).map((path) => ({ path })),
  };
}

async function filePathsBelow(
  files: ToolFileSystem,
  folder: string,
  glob: string | undefined,
): Promise<string[]> {
  const paths =
    (await files.filePaths(folder)) ??
    (await walkFiles(files, folder, includesExplicitOnly(folder))).map(({ path }) => path);
  return withoutFilesAside(paths, (path) => path, { files, folder, glob });
}
