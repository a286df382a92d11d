import { messageOf } from '@zorlen/core';
import { FileSystemError } from '../../../errors.ts';
import type { GrepOptions, GrepResult } from '../../calls.ts';
import { filesUnder, type ListedFile, type ListTree } from '../index-rows.ts';
import { boundedLineMatcher, type OpenMatcherChannel } from './line-matcher.ts';
import { requiredText } from './required-text.ts';
import { searchFiles, type SearchSource } from './search-files.ts';

const defaultMaxFileBytes = 4 * 1024 * 1024;

export interface GrepSource extends SearchSource {
  readonly listTree: ListTree;
  readonly openChannel?: OpenMatcherChannel | undefined;
}

/**
 * Finds the lines that match a pattern. The pattern may be anybody's: it runs in a thread of its own. An expression
 * comes with its own flags, neither global nor sticky.
 */
export async function hostGrep(
  { listTree, openChannel, ...source }: GrepSource,
  pattern: string | RegExp,
  options: GrepOptions = {},
): Promise<GrepResult> {
  const { limit = 1000, maxMatches = 100, context = 0, maxLine = 500 } = options;
  const { maxFileBytes = defaultMaxFileBytes } = options;
  const expression = typeof pattern === 'string' ? grepExpression(pattern, options) : pattern;
  // The thread starts while the files are listed, as both take their time.
  const starting = boundedLineMatcher({ expression, openChannel, context, maxLine, maxMatches });
  starting.catch(() => undefined); // its turn to fail comes below
  try {
    const wanted = { ...options, maxFileBytes, onOversized: source.onOversized };
    const { candidates, skipped } = await grepCandidates(listTree, wanted);
    const matcher = await starting;
    const required =
      typeof pattern === 'string'
        ? requiredText(pattern, options)
        : requiredText(pattern.source, { caseSensitive: !pattern.ignoreCase });
    const search = { ...options, files: candidates, matcher, required, maxFileBytes, limit };
    const result = await searchFiles(source, search);
    return { ...result, filesSkipped: skipped + result.filesSkipped };
  } finally {
    starting.then(
      (matcher) => matcher.close(),
      () => undefined,
    );
  }
}

function grepExpression(
  pattern: string,
  { fixedStrings, caseSensitive }: Pick<GrepOptions, 'fixedStrings' | 'caseSensitive'>,
): RegExp {
  try {
    return new RegExp(fixedStrings ? RegExp.escape(pattern) : pattern, caseSensitive ? 'u' : 'iu');
  } catch (error) {
    throw new FileSystemError('EINVAL', `Invalid grep pattern: ${messageOf(error)}`);
  }
}

/** Leaves out what the index knows to be of no use. */
async function grepCandidates(
  listTree: ListTree,
  {
    glob,
    maxFileBytes,
    onOversized,
    ...scope
  }: GrepOptions & { readonly maxFileBytes: number } & Pick<SearchSource, 'onOversized'>,
): Promise<{ candidates: ListedFile[]; skipped: number }> {
  const files = await filesUnder(listTree, scope, glob);
  const candidates = files.filter(({ path, size = 0, contentKind }) => {
    if (contentKind === 'binary') return false;
    if (size > maxFileBytes) onOversized?.(path);
    return size <= maxFileBytes;
  });
  return { candidates, skipped: files.length - candidates.length };
}
