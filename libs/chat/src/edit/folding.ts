// Models quote text from memory: they write plain quotes for typographic ones, and lose what can't be seen. Folding
// brings both sides into one form, and remembers where each character came from.

import { occurrencesOf, type Span } from './spans.ts';

export interface FoldedText {
  readonly content: string;
  /** At each index, where that many characters of the folded text end in the text itself. */
  readonly boundaries: readonly number[];
}

/** Finds a text as it reads, whatever its line breaks and the blanks at the ends of its lines. */
export function foldedSpans(content: string, needle: string): Span[] {
  const folded = foldText(content);
  return occurrencesOf(folded.content, foldText(needle).content).map(({ start, end }) => ({
    start: folded.boundaries[start]!,
    end: folded.boundaries[end]!,
  }));
}

export function foldText(text: string): FoldedText {
  const pieces: string[] = [];
  const boundaries = [0];
  let lineStart = 0;
  for (const lineBreak of text.matchAll(/\r\n|\r|\n/g)) {
    foldLine(lineStart, lineBreak.index);
    lineStart = lineBreak.index + lineBreak[0].length;
    pieces.push('\n');
    boundaries.push(lineStart);
  }
  foldLine(lineStart, text.length);
  return { content: pieces.join(''), boundaries };

  function foldLine(start: number, lineEnd: number): void {
    let end = lineEnd;
    while (end > start && trailingFoldCharacter(text[end - 1]!)) end -= 1;
    let at = start;
    for (const character of text.slice(start, end)) {
      const fold = foldCharacter(character);
      pieces.push(fold);
      for (let unit = 1; unit <= fold.length; unit += 1) {
        boundaries.push(at + Math.min(unit, character.length));
      }
      at += character.length;
    }
  }
}

function trailingFoldCharacter(character: string): boolean {
  return /[\s\u200b\ufeff]/.test(character);
}

function foldCharacter(character: string): string {
  return character < '\u0080' ? character : (folds.get(character) ?? character);
}

const folds = new Map(
  Object.entries({
    "'": '\u2018\u2019\u201a\u201b\u2032',
    '"': '\u201c\u201d\u201e\u201f\u2033',
    '-': '\u2010\u2011\u2012\u2013\u2014\u2212',
    ' ': '\u00a0\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u202f\u205f\u3000',
    '\u00b5': '\u03bc', // the micro sign and the Greek letter
    '': '\u200b\u200c\u200d\u2060\ufeff',
  }).flatMap(([fold, characters]) => Array.from(characters, (character) => [character, fold])),
);
