import type { GrepMatch } from '../../calls.ts';

/** How much of a file's matches is wanted. */
export interface MatchBounds {
  readonly context: number;
  readonly maxLine: number;
  readonly maxMatches: number;
}

export interface FileLines extends MatchBounds {
  readonly path: string;
  readonly text: string;
  /** An expression that is neither global nor sticky, so that every line is searched from its start. */
  readonly expression: RegExp;
}

export function matchFileLines({
  path,
  text,
  expression,
  context,
  maxLine,
  maxMatches,
}: FileLines): GrepMatch[] {
  const lines = text.split(/\r?\n/);
  const cut = (first: number, end: number): string[] =>
    lines.slice(Math.max(0, first), end).map((line) => line.slice(0, maxLine));

  const matches: GrepMatch[] = [];
  for (const [index, line] of lines.entries()) {
    if (matches.length >= maxMatches) break;
    const found = expression.exec(line);
    if (!found) continue;
    matches.push({
      path,
      line: index + 1,
      column: found.index + 1,
      text: line.slice(0, maxLine),
      ...(context > 0 && {
        before: cut(index - context, index),
        after: cut(index + 1, index + 1 + context),
      }),
    });
  }
  return matches;
}
