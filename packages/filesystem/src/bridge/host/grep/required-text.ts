import type { SoughtText } from '@zorlen/types';
import type { GrepOptions } from '../../calls.ts';

/**
 * Finds a text that every match of a pattern has to contain, if there is one. Files without it are spared the way to
 * the matcher, which takes longer than matching them.
 */
export function requiredText(
  pattern: string,
  { fixedStrings, caseSensitive = false }: Pick<GrepOptions, 'fixedStrings' | 'caseSensitive'>,
): SoughtText | undefined {
  // Without regard to case, "ſ" matches "s" and the Kelvin sign matches "k".
  const notPlain = caseSensitive ? /[^\u0000-\u007f]/ : /[^\u0000-\u007f]|[ks]/i;
  const pieces = (fixedStrings ? [pattern] : requiredPieces(pattern)).flatMap((piece) =>
    piece.split(notPlain),
  );
  const longest = pieces.reduce((one, other) => (other.length > one.length ? other : one), '');
  return longest === '' ? undefined : { text: longest, ignoresCase: !caseSensitive };
}

/** Gives nothing for expressions with choices or unusual escapes. What is in groups may be optional. */
function requiredPieces(expression: string): string[] {
  const withoutClasses = expression.replace(/\\[bBdDsSwW\W]/gu, '.').replace(/\[[^\]]*\]/g, '.');
  const plain = withoutGroups(withoutClasses).replace(/.\{[^}]*\}/gsu, '.');
  if (/[\\|()[\]{}]/.test(plain)) return [];
  return plain.replace(/.[*?]/gsu, '.').split(/[.^$+*?]/);
}

function withoutGroups(expression: string): string {
  const outer = expression.replace(/\([^()]*\)/g, '.');
  return outer === expression ? outer : withoutGroups(outer);
}
