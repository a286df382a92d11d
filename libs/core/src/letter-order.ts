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

/** Arabic letters have up to four forms: by themselves, at the end of a word, at its beginning and within it. */
const arabicForms = new Map<string, string[]>();
for (const [first, last] of [
  [0xfe80, 0xfefc],
  [0xfb50, 0xfbff],
] as const) {
  for (let code = first; code <= last; code += 1) {
    const form = String.fromCharCode(code);
    arabicForms.getOrInsertComputed(form.normalize('NFKC'), () => []).push(form);
  }
}
for (const joiner of ['\u0640', '\u200d']) arabicForms.set(joiner, Array(4).fill(joiner));

/**
 * Joins Arabic for whoever draws letter by letter: most fonts have its forms as characters of their own. Some lack those
 * of letters by themselves, which look like the letters.
 */
export function joinArabic(text: string, hasCharacter: (character: string) => boolean): string {
  const letters = text.match(/(?:ل\p{M}*[آأإا]|[^])\p{M}*/gu) ?? [];
  const forms = letters.map((letter) => arabicForms.get(letter.replaceAll(/\p{M}/gu, '')) ?? []);
  const joined = letters.map((letter, at) => {
    const own = forms[at]!;
    const isAfter = own.length > 1 && forms[at - 1]?.length === 4;
    const isBefore = own.length === 4 && (forms[at + 1]?.length ?? 0) > 1;
    const form = own[Number(isAfter) + 2 * Number(isBefore)];
    if (!form || !hasCharacter(isAfter || isBefore ? letter[0]! : form)) return letter;
    return form + letter.replaceAll(/\P{M}/gu, '');
  });
  return joined.join('');
}

export interface OpentypeFont {
  charToGlyphIndex(character: string): number;
  stringToGlyphs(text: string): readonly unknown[];
}

/** The same for "opentype.js", which joins Arabic by itself, but not in fonts with rules that it doesn't know. */
export function joinWhereNeeded(text: string, font: OpentypeFont): string {
  const hasCharacter = (character: string) => font.charToGlyphIndex(character) !== 0;
  if (!/\p{Script=Arabic}/u.test(text) || !hasCharacter('ب')) return text;
  try {
    if (font.stringToGlyphs('بب')[0] !== font.stringToGlyphs('ب')[0]) return text;
  } catch {
    // Some rules make it give up.
  }
  return joinArabic(text, hasCharacter);
}

/** Hebrew fonts have theirs where they belong. */
const wordWithMarks = /\S*[\p{M}--[\p{Variation_Selector}\p{Me}\p{Script=Hebrew}]]\S*/v;

/** What to tell of a text with marks, such as one in Hindi or Thai: only rules of its font, unknown here, put them in place. */
export function warningOfMarks(text: string): string | undefined {
  const word = wordWithMarks.exec(text)?.[0];
  if (word === undefined) return undefined;
  return `The marks of "${word}" may stand in wrong places. Write it in Inkscape, choose "Object to Path", and save it as SVG. An OpenSCAD model takes that file: linear_extrude(2) import("name.svg");`;
}
