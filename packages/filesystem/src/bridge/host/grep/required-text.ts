import type { SoughtText } from '@zorlen/types';
import type { GrepOptions } from '../../calls.ts';

/** Longer expressions may have so many choices or nested groups that this takes longer than it spares. */
const MAX_EXPRESSION_LENGTH = 1000;

/**
 * Finds texts of which every match of a pattern has to contain one, if there are any. Files without them are spared the
 * way to the matcher, which takes longer than matching them.
 */
export function requiredText(
  pattern: string,
  { fixedStrings, caseSensitive = false }: Pick<GrepOptions, 'fixedStrings' | 'caseSensitive'>,
): SoughtText | undefined {
  // Without regard to case, "ſ" matches "s" and the Kelvin sign matches "k".
  const notPlain = caseSensitive ? /[^\u0000-\u007f]/ : /[^\u0000-\u007f]|[ks]/i;
  const choices = fixedStrings ? [[pattern]] : choicesOf(pattern);
  const anyOf = choices.map((pieces) =>
    longestOf(pieces.flatMap((piece) => piece.split(notPlain))),
  );
  return anyOf.includes('') ? undefined : { anyOf, ignoresCase: !caseSensitive };
}

/** The pieces of text that a match of each choice has to contain. What is in groups may be optional. */
function choicesOf(expression: string): string[][] {
  if (expression.length > MAX_EXPRESSION_LENGTH) return [[]];
  const withoutClasses = expression.replace(/\\[bBdDsSwW\W]/gu, '.').replace(/\[[^\]]*\]/g, '.');
  const plain = withoutGroups(withoutClasses).replace(/.\{\d+(?:,\d*)?\}/gsu, '.');
  if (/[\\()[\]{}]/.test(plain)) return [[]]; // an unusual escape, or a brace that stands for itself
  return plain.split('|').map((choice) => choice.replace(/.[*?]/gsu, '.').split(/[.^$+*?]/));
}

function withoutGroups(expression: string): string {
  const outer = expression.replace(/\([^()]*\)/g, '.');
  return outer === expression ? outer : withoutGroups(outer);
}

function longestOf(texts: readonly string[]): string {
  return texts.reduce((one, other) => (other.length > one.length ? other : one), '');
}
