import { createRequire } from 'node:module';
import { copySingleFont } from '@zorlen/core/fonts';
import type { Point2 } from '../geometry/kernel.ts';

/** What is used of the font library. Lengths are in units of the font, of which an em has `unitsPerEm`. */
export interface Font {
  /** What it was read from. */
  readonly file: Uint8Array;
  readonly unitsPerEm: number;
  readonly ascender: number;
  readonly descender: number;
  readonly tables: {
    readonly head: { readonly yMin: number; readonly yMax: number };
    readonly hhea: { readonly lineGap: number };
    readonly os2?: { readonly sTypoAscender: number; readonly sTypoDescender: number };
  };
  /** For each system that fonts have names for, by language. */
  readonly names: Readonly<Partial<Record<Platform, Partial<Record<FontName, Translations>>>>>;
  /** Gives 0 for characters that the font doesn't have. */
  charToGlyphIndex(character: string): number;
  stringToGlyphs(text: string): readonly Glyph[];
  readonly glyphs: { get(index: number): Glyph };
  getKerningValue(left: Glyph, right: Glyph): number;
}

type Platform = 'windows' | 'unicode' | 'macintosh';
type FontName = 'fontFamily' | 'fontSubfamily' | 'preferredFamily' | 'preferredSubfamily';
type Translations = Readonly<Record<string, string>>;

export interface Glyph {
  readonly index: number;
  readonly advanceWidth?: number;
  getPath(x: number, y: number, size: number): { readonly commands: readonly PathCommand[] };
}

/** Curves have one or two control points. Fonts are drawn with y downwards. */
type PathCommand =
  | { readonly type: 'M'; readonly x: number; readonly y: number }
  | { readonly type: 'L'; readonly x: number; readonly y: number }
  | { type: 'Q'; x1: number; y1: number; x: number; y: number }
  | { type: 'C'; x1: number; y1: number; x2: number; y2: number; x: number; y: number }
  | { readonly type: 'Z' };

export type Path = Point2[];

interface FontLibrary {
  parse(file: ArrayBuffer, options: { lowMemory: boolean }): Omit<Font, 'file'>;
}

let library: FontLibrary | undefined;

/** Takes a TTF, OTF or TTC file. */
export function parseFont(file: Uint8Array): Font {
  // Loaded at once: models may measure texts while they run.
  library ??= createRequire(import.meta.url)('opentype.js') as FontLibrary;
  const single = copySingleFont(file);
  // Reads glyphs when they are needed, which takes a quarter of the time.
  return Object.assign(library.parse(single, { lowMemory: true }), {
    file: new Uint8Array(single),
  });
}

export function nameOf({ names }: Font, ...kinds: readonly FontName[]): string | undefined {
  for (const kind of kinds) {
    for (const platform of ['windows', 'unicode', 'macintosh'] as const) {
      const name = names[platform]?.[kind];
      if (name) return name['en'] ?? Object.values(name)[0];
    }
  }
  return undefined;
}
