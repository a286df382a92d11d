/*
 * Searches files for a regular expression and answers with the matches gathered by file. The path
 * and glob are first resolved to the files to search, then `searchLines` does the work within
 * fixed limits. What was cut short, too large or left out is told beside the matches, so that an
 * agent doesn't take a partial result for a full one.
 */
import { assertRootedPath } from '@zorlen/core';
import type { ToolFileSystem, ToolSearchResult } from '@zorlen/filesystem';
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
    const { leftOut, ...searched } = await resolveSearchFiles(files, basePath, glob);
    // A pattern that is no valid expression throws here, and `fileHandler` makes a refusal of it.
    const result = await files.searchLines({
      ...searched,
      expression: new RegExp(pattern, caseSensitive ? '' : 'i'),
      context: contextLines,
      limit: maximumMatches,
      maxMatches: maximumMatchesOfFile,
      maxLine: maximumLine,
    });
    const oversized = await textsAmong(result.oversized, files);
    // `leftOut` is a function, kept out of the search options and called only once the search is
    // done.
    const unsearched = leftOut?.();
    return {
      files: matchesByFile(result),
      totalMatches: result.matches.length,
      filesSearched: result.filesSearched,
      ...(oversized.length > 0 && { oversized }),
      ...(unsearched && { leftOut: unsearched }),
      ...(result.truncated && {
        message:
          'There are more matches. Name a folder or a glob, or search for something more special.',
      }),
    };
  },
);

/** Nobody searches large models and pictures for text. */
async function textsAmong(paths: readonly string[], files: ToolFileSystem): Promise<string[]> {
  const kinds = paths.length > 0 ? await files.contentKinds(paths) : new Map();
  // A path whose kind is unknown stays in the list; only those found to be binary go.
  return paths.filter((path) => kinds.get(path) !== 'binary').toSorted();
}

function matchesByFile({ matches }: ToolSearchResult) {
  // Files keep the order of their first match: matches in a, b, a give a with two, then b with
  // one.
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
