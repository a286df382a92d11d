// Stands in for the font library's own types (see `paths` in tsconfig.json): those name the DOM, and a
// page's types must not reach code that runs in Node.js. It has what `letters.ts` uses.
export interface Font {
  /** What it was read from, as `fonts.ts` has put it there. */
  file: Uint8Array;
  readonly unitsPerEm: number;
  getPath(text: string, x: number, y: number, size: number): Path;
  readonly glyphs: { get(index: number): { getPath(x: number, y: number, size: number): Path } };
  /** Gives 0 for letters that the font doesn't have. */
  charToGlyphIndex(letter: string): number;
}

interface Path {
  readonly commands: readonly PathCommand[];
}

interface Point {
  readonly x: number;
  readonly y: number;
}

/** Coordinates grow downwards. */
export type PathCommand =
  | ({ readonly type: 'M' } & Point)
  | ({ readonly type: 'L' } & Point)
  | ({ readonly type: 'Q'; readonly x1: number; readonly y1: number } & Point)
  | ({
      readonly type: 'C';
      readonly x1: number;
      readonly y1: number;
      readonly x2: number;
      readonly y2: number;
    } & Point)
  | { readonly type: 'Z' };

declare const opentype: { Font: new () => Font };
export default opentype;
