import { assertRootedPath } from '@zorlen/core';
import type { GrepResult } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { grepInputSchema } from '../../contract/schemas/grep.ts';
import { resolveSearchFiles } from '../search/resolve-search-files.ts';
import { fileHandler } from './file-handler.ts';

const maximumMatches = 500;
const maximumMatchesOfFile = 100;
/** UTF-16 code units that are shown of each line. */
const maximumLine = 300;

export const handleGrep = fileHandler<z.infer<typeof grepInputSchema>>(
  async ({ pattern, path = '', glob, caseSensitive = true, contextLines = 0 }, files) => {
    const basePath = assertRootedPath(path);
    const selection = resolveSearchFiles(files, basePath, glob);
    const result = await files.searchLines({
      expression: new RegExp(pattern, caseSensitive ? '' : 'i'),
      selectFiles: async () => (await selection).files,
      context: contextLines,
      limit: maximumMatches,
      maxMatches: maximumMatchesOfFile,
      maxLine: maximumLine,
    });
    const { oversized } = await selection;
    return {
      files: matchesByFile(result),
      totalMatches: result.matches.length,
      filesSearched: result.filesSearched,
      ...(oversized.length > 0 && { oversized }),
      ...(result.truncated && {
        message:
          'There are more matches. Name a folder or a glob, or search for something more special.',
      }),
    };
  },
);

function matchesByFile({ matches }: GrepResult) {
  const byFile = Map.groupBy(matches, ({ path }) => path);
  return Array.from(byFile, ([path, found]) => ({
    path,
    matches: found.map(({ line, text, before, after }) => ({
      line,
      text,
      ...(before && { before }),
      ...(after && { after }),
    })),
  }));
}
