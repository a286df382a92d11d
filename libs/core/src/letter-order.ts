import createBidi, { type Bidi } from 'bidi-js';

// The types are those of a module, which the package isn't in Node.js.
const bidi = (createBidi as unknown as () => Bidi)();

/**
 * The letters of a line as they stand from left to right: Hebrew and Arabic run from the right, and numbers and Latin
 * words in them don't. With "rtl", a mixed line begins at the right, and one of letters that run from the left is turned.
 */
export function lettersFromLeft(line: string, direction?: 'rtl'): string {
  const isOneWay = () => bidi.getEmbeddingLevels(line).levels.every((level) => level % 2 === 0);
  const letters = Array.from(direction && isOneWay() ? `\u202e${line}` : line);
  const units = letters.map(toOneUnit).join('');
  const embedding = bidi.getEmbeddingLevels(units, direction);
  const ordered = bidi.getReorderedIndices(units, embedding).map((at) => {
    const letter = letters[at]!;
    if (embedding.levels[at]! % 2 === 0) return letter;
    // What chooses a variant of a letter would now come before it.
    return bidi.getMirroredCharacter(letter) ?? letter.replace(/\p{Variation_Selector}/u, '');
  });
  return ordered.join('').replaceAll(/\p{Bidi_Control}/gu, ''); // fonts have boxes for them
}

/** The package takes each half of a long character for a Latin letter. */
function toOneUnit(letter: string): string {
  if (letter.length === 1) return letter;
  return { R: 'א', ON: '*' }[bidi.getBidiCharTypeName(letter) as string] ?? 'a';
}

/** What "opentype.js" turns by itself: words, whose letters it joins, and signs, to which it would join them, too. */
const turnedParts = /([\u0620-\u065f\u066e-\u06d2\u06fa-\u06ff]+|[\u0600-\u061f\u066a-\u066d])/;

/**
 * The same for "opentype.js". Each piece has to be drawn by itself, the next one where it ends: the library also moves
 * what stands between two words.
 */
export function piecesFromLeft(line: string, direction?: 'rtl'): string[] {
  const pieces = lettersFromLeft(line, direction).split(turnedParts);
  return pieces.map((piece, index) =>
    index % 2 === 0 ? piece.replaceAll(/\p{Join_Control}/gu, '') : [...piece].toReversed().join(''),
  );
}
