/*
 * Turns a text element of the board into stroke outlines, appended to the caller's contour list.
 * Layout is done in parts of the font's size: the alphabet's common box gives line height and
 * width, and the alignment shifts the block around the anchor. Only at the end does each stroke
 * end pass through place, which mirrors, scales, turns and moves it, in that order.
 */
import type { Alphabet, Stroke } from '../../libraries/index.js';
import { isPoint, numberAt, textAt, type CircuitElement, type Point } from '../circuit-json.ts';
import { turned } from '../parts/generic-bodies.ts';
import type { Contour, Shapes } from './shapes.ts';

export interface GlyphBox {
  readonly width: number;
  readonly height: number;
  /** The lower end of letters that reach below the line. */
  readonly bottom: number;
}

/** The box that every letter fits into, in parts of the font's size. */
export function alphabetBounds(glyphs: Readonly<Record<string, readonly Stroke[]>>): GlyphBox {
  const strokes = Object.values(glyphs).flat();
  const ys = strokes.flatMap(({ y1, y2 }) => [y1, y2]);
  const bottom = Math.min(...ys);
  return {
    width: Math.max(...strokes.flatMap(({ x1, x2 }) => [x1, x2])),
    height: Math.max(...ys) - bottom,
    bottom,
  };
}

const LINE_GAP = 0.3; // of the font's size

/** Adds the outlines of a printed text. */
export function addTextContours(
  contours: Contour[],
  element: CircuitElement,
  { strokeContours }: Shapes,
  { glyphLineAlphabet: glyphs, glyphWidthRatio: advance, strokeWidthRatio }: Alphabet,
): void {
  const box = alphabetBounds(glyphs);
  const size = numberAt(element, 'font_size') ?? 0.2;
  const anchor = isPoint(element['anchor_position']) ? element['anchor_position'] : { x: 0, y: 0 };
  const lines = (textAt(element, 'text') ?? '').split('\n');
  const lineHeight = box.height + LINE_GAP;
  const height = (lines.length - 1) * lineHeight + box.height;
  const alignment = textAt(element, 'anchor_alignment') ?? 'center';
  // Text on the bottom layer is mirrored unless the element asks for mirroring itself, since the
  // two cancel out. The flip runs through the anchor, so left-aligned text then extends to its
  // other side.
  const isMirrored = (element['layer'] === 'bottom') !== (element['is_mirrored'] === true);

  const place = (x: number, y: number): Point => {
    const local = { x: (isMirrored ? -x : x) * size, y: y * size };
    const point = turned(local, numberAt(element, 'ccw_rotation') ?? 0);
    return { x: anchor.x + point.x, y: anchor.y + point.y };
  };
  const below = height * (1 - shareBefore(alignment, 'top', 'bottom'));
  for (const [row, line] of lines.entries()) {
    const width = Math.max(0, line.length - 1) * advance + box.width;
    const left = -width * shareBefore(alignment, 'left', 'right');
    // Rows count from the top while y grows upwards. With two centred lines and a box height of 1,
    // height is 2.3 and below 1.15, so the lower edges lie at 0.15 and -1.15. Subtracting
    // box.bottom makes room for letters that reach below the line.
    const base = (lines.length - 1 - row) * lineHeight - below - box.bottom;
    for (const [column, letter] of Array.from(line).entries()) {
      const x = left + column * advance;
      // A letter without a glyph draws nothing but still takes up its column.
      for (const { x1, y1, x2, y2 } of glyphs[letter] ?? []) {
        const ends = [place(x + x1, base + y1), place(x + x2, base + y2)];
        strokeContours(contours, ends, size * strokeWidthRatio);
      }
    }
  }
}

/** How much of the text lies before its anchor. */
function shareBefore(alignment: string, start: string, end: string): number {
  return alignment.includes(start) ? 0 : alignment.includes(end) ? 1 : 0.5;
}
