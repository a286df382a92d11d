/*
 * Turns a line of text into closed paths of points, one for each contour of a letter. `loadFont`
 * has to finish for a style before `drawText` is called with it, since drawing is synchronous and
 * takes the font from the map both share. Drawing lays the letters out from the origin, in a row
 * or a column, flattens their curves and then moves all of them together to the wanted alignment.
 * `findFont` stands apart and maps a font's name to one of the four styles.
 */
import { readFile } from 'node:fs/promises';
import { curvePoints } from './curves.ts';
import type { Point2 } from './kernel.ts';

/** The styles of Arimo, whose letters have the measures of Arial, Helvetica and Liberation Sans. */
const files = {
  regular: '400Regular/Arimo_400Regular.ttf',
  italic: '400Regular_Italic/Arimo_400Regular_Italic.ttf',
  bold: '700Bold/Arimo_700Bold.ttf',
  boldItalic: '700Bold_Italic/Arimo_700Bold_Italic.ttf',
};

export type FontStyle = keyof typeof files;

/** What is used of the font library. */
interface Font {
  readonly unitsPerEm: number;
  readonly ascender: number;
  readonly descender: number;
  stringToGlyphs(text: string): readonly Glyph[];
  getKerningValue(left: Glyph, right: Glyph): number;
}

interface Glyph {
  readonly advanceWidth?: number;
  getPath(x: number, y: number, size: number): { readonly commands: readonly PathCommand[] };
}

type PathCommand =
  | { readonly type: 'M'; readonly x: number; readonly y: number }
  | { readonly type: 'L'; readonly x: number; readonly y: number }
  | { type: 'Q'; x1: number; y1: number; x: number; y: number }
  | { type: 'C'; x1: number; y1: number; x2: number; y2: number; x: number; y: number }
  | { readonly type: 'Z' };

const fonts = new Map<FontStyle, Font>();

export async function loadFont(style: FontStyle): Promise<void> {
  if (fonts.has(style)) return;
  const { default: library } = await import('opentype.js');
  const { parse } = library as unknown as {
    parse(file: ArrayBuffer, options: { lowMemory: boolean }): Font;
  };
  const url = import.meta.resolve(`@expo-google-fonts/arimo/${files[style]}`);
  // Copies the bytes, because a Node buffer may be a view into a larger shared one. The copy's
  // `buffer` holds the file alone, starting at its first byte.
  const file = Uint8Array.from(await readFile(new URL(url)));
  // Reads glyphs when they are needed, which takes a quarter of the time.
  fonts.set(style, parse(file.buffer, { lowMemory: true }));
}

/** Takes names such as "Liberation Sans:style=Bold Italic". */
export function findFont(name: string): { name: FontStyle; isKnown: boolean } {
  // Looks through the whole name and not just its style, so "Arial Black" is bold as well.
  const isBold = /bold|black|heavy/i.test(name);
  const isItalic = /italic|oblique/i.test(name);
  // "Liberation Sans:style=Bold Italic" leaves "Liberation Sans". An empty name also counts as
  // known below.
  const family = name.split(':')[0]!.trim();
  return {
    name: isBold ? (isItalic ? 'boldItalic' : 'bold') : isItalic ? 'italic' : 'regular',
    isKnown: /^$|^(?:liberation ?sans|arimo|arial|helvetica|sans)\b/i.test(family),
  };
}

export interface TextLayout {
  readonly text: string;
  readonly font: FontStyle;
  /** About the height of a capital letter. */
  readonly size: number;
  readonly spacing: number;
  readonly direction: string;
  readonly horizontal: string;
  readonly vertical: string;
  /** Straight parts of each curve. */
  readonly steps: number;
}

/**
 * Letters of size 10 are drawn with an em of about 13.89.
 */
const EM_OF_SIZE = 100 / 72;

/** The paths of the letters. */
export function drawText(layout: TextLayout): Point2[][] {
  const font = fonts.get(layout.font)!;
  const em = layout.size * EM_OF_SIZE;
  // Any direction but these two makes a row, also one that is unknown.
  const { paths, width } = /^(?:ttb|btt)$/.test(layout.direction)
    ? stackLetters(font, em, layout)
    : lineUpLetters(font, em, layout);
  // Without any points, as for a text of spaces, the limits stay infinite. That does no harm, as
  // no path is left to be moved.
  const heights = paths.flat().map(([, y]) => y);
  const top = heights.reduce((most, y) => Math.max(most, y), -Infinity);
  const bottom = heights.reduce((least, y) => Math.min(least, y), Infinity);
  const x = { center: -width / 2, right: -width }[layout.horizontal] ?? 0;
  // With points from -2 to 10, "center" moves them by -4. A name that isn't listed leaves the
  // baseline where it is.
  const y = { top: -top, center: -(top + bottom) / 2, bottom: -bottom }[layout.vertical] ?? 0;
  return paths.map((path) => path.map(([px, py]): Point2 => [px + x, py + y]));
}

interface Letters {
  readonly paths: Point2[][];
  readonly width: number;
}

function lineUpLetters(
  font: Font,
  em: number,
  { text, spacing, direction, steps }: TextLayout,
): Letters {
  const glyphs = font.stringToGlyphs(text);
  const ordered = direction === 'rtl' ? glyphs.toReversed() : glyphs;
  const paths: Point2[][] = [];
  let width = 0;
  for (const [index, glyph] of ordered.entries()) {
    paths.push(...pathsOf(glyph, [width, 0], em, steps));
    const next = ordered[index + 1];
    const kerning = next ? font.getKerningValue(glyph, next) : 0;
    // Kerning is in font units like the advance, and `spacing` stretches both. With 2000 units per
    // em, an em of 20 and a spacing of 1, an advance of 1000 and a kerning of -100 move on by 9.
    width += (((glyph.advanceWidth ?? 0) + kerning) * em * spacing) / font.unitsPerEm;
  }
  return { paths, width };
}

function stackLetters(
  font: Font,
  em: number,
  { text, spacing, direction, steps }: TextLayout,
): Letters {
  const scale = em / font.unitsPerEm;
  // The descender is usually negative, so subtracting it adds the part below the baseline.
  const line = (font.ascender - font.descender) * scale * spacing;
  const glyphs = font.stringToGlyphs(text);
  const ordered = direction === 'btt' ? glyphs.toReversed() : glyphs;
  const paths = ordered.flatMap((glyph, index) => {
    const x = (-(glyph.advanceWidth ?? 0) * scale) / 2;
    // The first baseline lies one ascender below 0, so the column hangs down from the origin.
    return pathsOf(glyph, [x, -font.ascender * scale - index * line], em, steps);
  });
  // Each letter is already centred on x = 0. A width of 0 keeps `drawText` from moving the column
  // sideways.
  return { paths, width: 0 };
}

/** Fonts are drawn with y downwards. */
function pathsOf(glyph: Glyph, [left, base]: Point2, em: number, steps: number): Point2[][] {
  const paths: Point2[][] = [];
  const flip = (x: number, y: number): Point2 => [left + x, base - y];
  for (const command of glyph.getPath(0, 0, em).commands) {
    // Paths close by themselves, from the last point to the first.
    if (command.type === 'Z') continue;
    const end = flip(command.x, command.y);
    if (command.type === 'M') {
      paths.push([end]);
      continue;
    }
    // Relies on each contour beginning with an "M", which opened the path.
    const path = paths.at(-1)!;
    if (command.type === 'L') path.push(end);
    else {
      const controls = [flip(command.x1, command.y1)];
      if (command.type === 'C') controls.push(flip(command.x2, command.y2));
      path.push(...curvePoints([path.at(-1)!, ...controls, end], steps));
    }
  }
  return paths;
}
