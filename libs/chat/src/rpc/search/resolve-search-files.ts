import type { ToolFileSystem, ToolIndexedFile } from '@zorlen/filesystem';
import { globMatcher } from './glob-matcher.ts';
import { listFiles } from './list-files.ts';

/** Larger files are searched only when the search names them. */
export const maxGrepFileBytes = 4 * 1024 * 1024;

export interface SearchFiles {
  readonly files: readonly Pick<ToolIndexedFile, 'path' | 'size' | 'contentKind'>[];
  /** The paths of files that are too large to be searched on the way. */
  readonly oversized: readonly string[];
}

/**
 * Chooses the files that a search reads. Whether a file of unknown kind is text shows when it is read: asking before
 * took ten times as long as the search.
 */
export async function resolveSearchFiles(
  files: ToolFileSystem,
  basePath: string,
  glob?: string,
): Promise<SearchFiles> {
  const isWanted = glob === undefined ? () => true : globMatcher(glob);
  if (basePath !== '') {
    const { isDirectory, size } = await files.stat(basePath);
    if (!isDirectory) {
      const named = { path: basePath, size, contentKind: 'text' } as const;
      return { files: isWanted(basePath) ? [named] : [], oversized: [] };
    }
  }
  const texts = (await listFiles(files, basePath)).filter(
    ({ path, contentKind }) => contentKind !== 'binary' && isWanted(path),
  );
  const isOversized = ({ size }: ToolIndexedFile) => size > maxGrepFileBytes;
  return {
    files: texts.filter((file) => !isOversized(file)),
    oversized: texts.filter(isOversized).map(({ path }) => path),
  };
}
