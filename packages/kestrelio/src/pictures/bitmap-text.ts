import { pyround } from '../planar/complex.ts';
import { _FONT } from './bitmap-font.ts';
import type { FloatImage } from './png.ts';

/** Red, green and blue from 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number];
export type Anchor = 'start' | 'middle' | 'end';

const ADVANCE = 6; // five pixels of a glyph, and one between two

export function _textWidth(text: string, scale = 1): number {
  const count = [...text].length;
  return count === 0 ? 0 : count * ADVANCE * scale - scale;
}

/**
 * Draws a text in capitals, with its top at y. Every pixel of a glyph becomes `scale` wide and high. A halo, one pixel
 * wide, keeps it readable on any ground.
 */
export function _text(
  image: FloatImage,
  x: number,
  y: number,
  text: string,
  color: Color,
  scale = 1,
  anchor: Anchor = 'start',
  halo: Color | null = null,
): void {
  const characters = [...text.toUpperCase()];
  if (characters.length === 0) return;
  const rows = 7 * scale + 2; // with a pixel around the glyphs for the halo
  const columns = characters.length * ADVANCE * scale + 2;
  const mask = new Uint8Array(rows * columns);
  for (const [at, character] of characters.entries()) {
    for (const [row, bits] of (_FONT.get(character) ?? []).entries()) {
      for (let column = 0; column < 5; column += 1) {
        if (((bits >> (4 - column)) & 1) === 0) continue;
        const from = 1 + (at * ADVANCE + column) * scale;
        for (let line = 1 + row * scale; line < 1 + (row + 1) * scale; line += 1) {
          mask.fill(1, line * columns + from, line * columns + from + scale);
        }
      }
    }
  }
  const share = { start: 0, middle: 0.5, end: 1 }[anchor];
  const left = pyround(x - share * _textWidth(characters.join(''), scale)) - 1;
  const top = pyround(y) - 1;
  if (halo) paint(image, grown(mask, rows, columns), columns, left, top, halo);
  paint(image, mask, columns, left, top, color);
}

/** The mask with the eight neighbours of each of its pixels. */
function grown(mask: Uint8Array, rows: number, columns: number): Uint8Array {
  return mask.map((_, at) => {
    const [row, column] = [Math.floor(at / columns), at % columns];
    for (let y = Math.max(row - 1, 0); y <= Math.min(row + 1, rows - 1); y += 1) {
      for (let x = Math.max(column - 1, 0); x <= Math.min(column + 1, columns - 1); x += 1) {
        if (mask[y * columns + x]) return 1;
      }
    }
    return 0;
  });
}

function paint(
  { data, width, height }: FloatImage,
  mask: Uint8Array,
  columns: number,
  left: number,
  top: number,
  color: Color,
): void {
  for (const [at, isOn] of mask.entries()) {
    const x = left + (at % columns);
    const y = top + Math.floor(at / columns);
    if (isOn && x >= 0 && x < width && y >= 0 && y < height) data.set(color, 3 * (y * width + x));
  }
}
