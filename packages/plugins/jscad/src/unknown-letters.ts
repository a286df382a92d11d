import { isPlainRecord } from '@zorlen/core';
import { quotedCharacters } from '@zorlen/core/quoted-text';
import type { Modeling } from './modeling.ts';

type Write = (options?: unknown, text?: unknown) => unknown;

/** The library with a warning of letters that its fonts lack, since "Zoë" becomes "Zo?". */
export function withUnknownLettersTold(library: Modeling): Modeling {
  const tellIn =
    (write: Write): Write =>
    (options, text) => {
      const given = isPlainRecord(options) ? options : { input: options };
      const written = text || given['input'];
      if (typeof written === 'string') tellUnknownLetters(written, given['font']);
      return write(options, text);
    };
  const { vectorChar, vectorText } = library.text;
  const text = { vectorChar: tellIn(vectorChar as Write), vectorText: tellIn(vectorText as Write) };
  return { ...library, text: { ...library.text, ...text } as Modeling['text'] };
}

/** Fonts have their letters by their codes. The library's own one has those of ASCII. */
function tellUnknownLetters(text: string, font: unknown): void {
  const isKnown = (letter: string) =>
    isPlainRecord(font) ? font[letter.codePointAt(0)!] !== undefined : /[ -~]/.test(letter);
  const unknown = Array.from(new Set(text)).filter((letter) => letter !== '\n' && !isKnown(letter));
  if (unknown.length === 0) return;
  const named = quotedCharacters(unknown.join(''));
  console.warn(
    `The font has no ${named}, and draws question marks for unknown letters. An OpenSCAD model can write them: linear_extrude(2) text("…");`,
  );
}
