import type { ToolFileSystem, ToolSearchedFile } from '@zorlen/filesystem';
import { globMatcher } from './glob-matcher.ts';
import { chooseFiles, type ChosenFiles, type LeftOut } from './files-aside.ts';
import { includesExplicitOnly, walkFiles } from './list-files.ts';

/** What a search reads, and up to which size. */
export interface SearchedFiles {
  readonly maxFileBytes?: number;
  readonly selectFiles: () => Promise<readonly ToolSearchedFile[]>;
}

export interface FileSearch extends SearchedFiles {
  /** Known once the files are selected. */
  readonly leftOut?: () => LeftOut | undefined;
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
): Promise<FileSearch> {
  if (basePath !== '' && !(await files.stat(basePath)).isDirectory) {
    const isWanted = glob === undefined || globMatcher(glob)(basePath);
    const named = isWanted ? [{ path: basePath, contentKind: 'text' } as const] : [];
    return { selectFiles: async () => named };
  }
  let leftOut: LeftOut | undefined;
  return {
    maxFileBytes: maxGrepFileBytes,
    selectFiles: async () => {
      const found = await filePathsBelow(files, basePath, glob);
      leftOut = found.leftOut;
      return found.chosen.map((path) => ({ path }));
    },
    leftOut: () => leftOut,
  };
}

async function filePathsBelow(
  files: ToolFileSystem,
  folder: string,
  glob: string | undefined,
): Promise<ChosenFiles<string>> {
  const paths =
    (await files.filePaths(folder)) ??
    (await walkFiles(files, folder, includesExplicitOnly(folder))).map(({ path }) => path);
  const place = { files, folder, glob, withoutIgnoredFiles: true };
  return chooseFiles(paths, (path) => path, place);
}
