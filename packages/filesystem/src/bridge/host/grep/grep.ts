import { codeOf, messageOf } from '@zorlen/core';
import type { FileIndexRow } from '@zorlen/types';
import { headBytes, seemsBinary } from '../../../derived/content-facts.ts';
import { FileSystemError, ifAny } from '../../../errors.ts';
import type { GrepMatch, GrepOptions, GrepResult, LongCall } from '../../calls.ts';
import type { ReadFile } from '../host-reads.ts';
import { filesUnder, type StatTree } from '../index-rows.ts';
import { forEachReported } from '../reported-lanes.ts';
import { boundedLineMatcher, type LineMatcher, type OpenMatcherChannel } from './line-matcher.ts';
import { readAhead, type ContentSource } from './read-ahead.ts';

const defaultMaxFileBytes = 4 * 1024 * 1024;

export interface GrepSource extends ContentSource {
  readonly statTree: StatTree;
  readonly openChannel?: OpenMatcherChannel | undefined;
}

/** Finds the lines that match a pattern. The pattern may be anybody's: it runs in a thread of its own. */
export async function hostGrep(
  { statTree, openChannel, ...contents }: GrepSource,
  pattern: string,
  options: GrepOptions = {},
): Promise<GrepResult> {
  const { limit = 1000, maxMatches = 100, context = 0, maxLine = 500 } = options;
  const expression = grepExpression(pattern, options);
  const { candidates, skipped } = await grepCandidates(statTree, options);
  const bounds = { context, maxLine, maxMatches };
  const matcher = await boundedLineMatcher({ expression, openChannel, ...bounds });
  try {
    const read = readAhead(candidates, contents);
    return await grepFiles({ candidates, skipped, limit, matcher, read, options });
  } finally {
    matcher.close();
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

async function grepCandidates(
  statTree: StatTree,
  { glob, maxFileBytes = defaultMaxFileBytes, ...scope }: GrepOptions,
): Promise<{ candidates: FileIndexRow[]; skipped: number }> {
  const files = await filesUnder(statTree, scope, glob);
  const candidates = files.filter(
    ({ size, contentKind }) => contentKind !== 'binary' && size <= maxFileBytes,
  );
  return { candidates, skipped: files.length - candidates.length };
}

/** Nothing where there is no file any more, or only a pipe or a socket. */
async function readIfFile(read: ReadFile, path: string): Promise<Uint8Array | undefined> {
  try {
    return await ifAny(read(path));
  } catch (error) {
    if (codeOf(error) === 'EOPNOTSUPP') return undefined;
    throw error;
  }
}

/** Searches the candidates side by side. Once there are enough matches, the rest is left unread. */
async function grepFiles({
  candidates,
  skipped,
  limit,
  matcher,
  read,
  options,
}: {
  readonly candidates: readonly FileIndexRow[];
  readonly skipped: number;
  readonly limit: number;
  readonly matcher: LineMatcher;
  readonly read: ReadFile;
  readonly options: LongCall;
}): Promise<GrepResult> {
  const found: GrepMatch[][] = candidates.map(() => []); // answers don't come in order
  const counts = { found: 0, gone: 0, unread: 0, binary: 0 };

  await forEachReported(candidates, options, async ({ path, contentKind }, index) => {
    if (counts.found >= limit) {
      counts.unread += 1;
      return 0;
    }
    const bytes = await readIfFile(read, path);
    if (!bytes) {
      counts.gone += 1;
      return 0;
    }
    if (contentKind === undefined && seemsBinary(bytes.subarray(0, headBytes))) {
      counts.binary += 1;
    } else {
      found[index] = await matcher.match(path, new TextDecoder().decode(bytes));
      counts.found += found[index].length;
    }
    return bytes.length;
  });
  return {
    matches: found.flat().slice(0, limit),
    filesSearched: candidates.length - counts.gone - counts.unread - counts.binary,
    filesSkipped: skipped + counts.gone + counts.binary,
    truncated: counts.found > limit || counts.unread > 0,
  };
}
