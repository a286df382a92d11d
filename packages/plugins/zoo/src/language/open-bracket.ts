import type { KernelIssue } from '@zorlen/types';
import { charOffsetToLineColumn, type SourceText } from './source-offsets.ts';

const closingOf = new Map([
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
]);

/** Comments and texts in quotes, whose brackets don't count, and all others. */
const comment = String.raw`\/\/.*|\/\*[^]*?\*\/`;
const quoted = String.raw`"(?:\\[^]|[^"\\])*"|'(?:\\[^]|[^'\\])*'`;
const pieces = new RegExp(`${comment}|${quoted}|[()[\\]{}]`, 'g');

/**
 * The library tells of a forgotten bracket where the program ends, in words about commas. Gives the place where it was
 * opened, or nothing where all are closed, or one is closed that was never open.
 */
export function issueOfOpenBracket({ fileName, source }: SourceText): KernelIssue | undefined {
  const at = findOpenBracket(source);
  if (at === undefined) return undefined;
  const open = source[at]!;
  const { line, column } = charOffsetToLineColumn(source, at);
  return {
    message: `This "${open}" isn't closed. Write the missing "${closingOf.get(open)}".`,
    code: 'BUNDLER_FAILED',
    type: 'compilation',
    severity: 'error',
    location: {
      fileName,
      startLineNumber: line,
      startColumn: column + 1,
      endLineNumber: line,
      endColumn: column + 2,
    },
  };
}

function findOpenBracket(source: string): number | undefined {
  const open: { readonly at: number; readonly closing: string }[] = [];
  for (const { 0: piece, index: at } of source.matchAll(pieces)) {
    const closing = closingOf.get(piece);
    if (closing) {
      open.push({ at, closing });
    } else if (piece.length === 1) {
      const last = open.pop();
      if (last?.closing === piece) continue;
      return open.some((outer) => outer.closing === piece) ? last?.at : undefined;
    }
  }
  return open.at(-1)?.at;
}
