import type { GrepOptions } from '../../calls.ts';

/**
 * Tells which files a pattern may match in, by text that every match has to contain. That spares most files the
 * way to the matcher, which takes longer than matching them. It runs no expression, so no pattern makes it slow.
 */
export function fileFilter(
  pattern: string,
  { fixedStrings, caseSensitive }: Pick<GrepOptions, 'fixedStrings' | 'caseSensitive'>,
): (bytes: Uint8Array) => boolean {
  // Without regard to case, "ſ" matches "s" and the Kelvin sign matches "k".
  const notPlain = caseSensitive ? /[^\u0000-\u007f]/ : /[^\u0000-\u007f]|[ks]/i;
  const pieces = (fixedStrings ? [pattern] : requiredPieces(pattern)).flatMap((piece) =>
    piece.split(notPlain),
  );
  const longest = pieces.reduce((one, other) => (other.length > one.length ? other : one), '');
  if (longest === '') return () => true;
  if (caseSensitive) return (bytes) => latin1(bytes).includes(longest);
  const folded = longest.toLowerCase();
  return (bytes) => latin1(bytes).toLowerCase().includes(folded);
}

/** Gives nothing for expressions with groups, choices or unusual escapes: their parts may be optional. */
function requiredPieces(expression: string): string[] {
  const unescaped = expression.replace(/\\[bBdDsSwW\W]/gu, '.');
  if (/[\\|()[\]{}]/.test(unescaped)) return [];
  return unescaped.replace(/.[*?]/gsu, '.').split(/[.^$+*?]/);
}

/** One character for each byte, which is all that finding ASCII takes. */
function latin1({ buffer, byteOffset, length }: Uint8Array): string {
  return Buffer.from(buffer, byteOffset, length).toString('latin1');
}
