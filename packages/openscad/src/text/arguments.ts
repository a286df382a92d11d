/*
 * Turns the arguments of a text call into what the layout and the font search need, filling in
 * defaults for what wasn't given. Problems with fonts don't stop the model: they go to the warn
 * function of the request, and a usable font is still returned.
 */
import { numberAt, textAt, type GivenArguments } from '../values/read-values.ts';
import type { FontBook, FoundFont } from './font-book.ts';
import type { TextLayout } from './layout.ts';

/** The parameters of `text` and `textmetrics` alike. */
export const textParameters = [
  'text',
  'size',
  'font',
  'direction',
  'language',
  'script',
  'halign',
  'valign',
  'spacing',
];

/**
 * Only a missing size becomes 10; a given 0 stays 0.
 */
export function sizeOf(request: GivenArguments): number {
  return numberAt(request, 'size') ?? 10;
}

/**
 * The caller has to add the steps. Alignment words pass unchecked, since the layout shifts nothing
 * for those it has no entry for.
 */
export function readTextLayout(request: GivenArguments): Omit<TextLayout, 'steps'> {
  return {
    // Fonts have letters with their accents, but a text from a Mac may have the accents behind the letters.
    text: (textAt(request, 'text') ?? '').normalize('NFC'),
    size: sizeOf(request),
    spacing: numberAt(request, 'spacing') ?? 1,
    direction: textAt(request, 'direction') ?? '',
    horizontal: textAt(request, 'halign') ?? '',
    vertical: textAt(request, 'valign') ?? '',
  };
}

/** People would wonder at the empty boxes that stand for characters without a letter. */
export function warnOfMissing({ warn }: GivenArguments, found: FoundFont, text: string): void {
  const font = found.read();
  // The set names a repeated character once. Spaces, control characters and variation selectors
  // are skipped, as they have no letter to draw.
  const missing = new Set(
    text
      .match(/[^\s\p{C}\p{Variation_Selector}]/gu)
      ?.filter((one) => font.charToGlyphIndex(one) === 0),
  );
  if (missing.size === 0) return;
  const list = Array.from(missing, (character) => `"${character}"`).join(', ');
  warn(
    `The font ${found.family} has no letters for ${list}. Put one that has them into the project, begin the model with ` +
      `"use <file.ttf>", and write text(…, font = "its name").`,
  );
}

export function findFont(request: GivenArguments, fonts: FontBook): FoundFont {
  const name = textAt(request, 'font') ?? '';
  // This finds a font for whatever name: "Arial Black" gets Liberation Sans, marked as a
  // substitute because "Black" tells of other letters.
  const font = fonts.find(name);
  if (font.isSubstitute) {
    const added = fonts.addedNames.map((one) => `"${one}"`);
    const advice =
      added.length === 0
        ? 'To write with it, put its file in the project and begin the model with "use <file.ttf>".'
        : `The fonts in the files that the model uses are called ${added.join(', ')}.`;
    request.warn(`The font "${name}" isn't there, so ${font.family} takes its place. ${advice}`);
  }
  return font;
}
