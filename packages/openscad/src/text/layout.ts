/*
 * Turns a text into outlines made of points, either along a baseline or stacked in a column. Both
 * ways first place the letters from the origin, then measure them and return the shift for the
 * alignment separately, so that measuring and drawing can share one layout. Letters come from the
 * shaper, or glyph by glyph where it returns nothing. Advances and glyph offsets are in font units
 * until they are scaled by the em.
 */
import { shapeLine, turnLine, type ShapedLetter } from '@zorlen/core/fonts';
import { curvePoints } from '../geometry/curves.ts';
import type { Point2 } from '../geometry/kernel.ts';
import type { FoundFont } from './font-book.ts';
import type { Font, Glyph, Path } from './font-file.ts';

export interface TextLayout {
  readonly text: string;
  /** About the height of a capital letter. */
  readonly size: number;
  /**
   * A factor for the step from one letter to the next, or from line to line in a stack. The
   * letters themselves keep their shape.
   */
  readonly spacing: number;
  /**
   * "ttb" and "btt" stack the letters; other values give a single line.
   */
  readonly direction: string;
  readonly horizontal: string;
  readonly vertical: string;
  /** Straight parts of each curve. */
  readonly steps: number;
}

export interface LaidOutText {
  /** Where the letters stand before they are aligned. */
  readonly paths: readonly Path[];
  /** How far letters reach above and below their own baseline. */
  readonly ascent: number;
  /**
   * Zero or negative for letters that reach below the baseline, as it is a coordinate and not a
   * length.
   */
  readonly descent: number;
  /** Where a next letter would stand, seen from the first one. */
  readonly advance: Point2;
  /** What aligning adds to all places. */
  readonly offset: Point2;
}

/**
 * A size of 72 gives an em of 100.
 */
const EM_OF_SIZE = 100 / 72;

export function emOf(size: number): number {
  return size * EM_OF_SIZE;
}

export function layOut(font: FoundFont, layout: TextLayout): LaidOutText {
  const isStacked = /^(?:ttb|btt)$/.test(layout.direction);
  return isStacked ? stackLetters(font, layout) : lineUpLetters(font.read(), layout);
}

/** From where to where the paths reach along an axis. */
export function rangeOf(
  paths: readonly Path[],
  axis: 0 | 1,
): readonly [least: number, most: number] {
  let [least, most] = [Infinity, -Infinity];
  for (const path of paths) {
    for (const point of path) {
      least = Math.min(least, point[axis]);
      most = Math.max(most, point[axis]);
    }
  }
  // Without any points, as in a text of spaces, the range would stay infinite and spoil the
  // offsets computed from it.
  return least > most ? [0, 0] : [least, most];
}

/** The paths of the letters. */
export function drawText(font: FoundFont, layout: TextLayout): Path[] {
  // The paths aren't aligned yet, so whoever draws them has to add the offset.
  const { paths, offset } = layOut(font, layout);
  return paths.map((path) => movePath(path, offset));
}

function lineUpLetters(font: Font, layout: TextLayout): LaidOutText {
  const { text, size, spacing, direction, horizontal, vertical, steps } = layout;
  const em = emOf(size);
  const paths: Path[] = [];
  let width = 0;
  for (const letter of lettersFromLeft(font, text, direction)) {
    paths.push(...pathsOf(font, letter, em, steps).map((path) => movePath(path, [width, 0])));
    // With an em of 100, an advance of 1024 in a font of 2048 units moves on by 50, or by 100 at a
    // spacing of 2. The last letter counts too, so right alignment goes by its advance and not by
    // its ink.
    width += (letter.advance * em * spacing) / font.unitsPerEm;
  }
  const [descent, ascent] = rangeOf(paths, 1);
  const x = { center: -width / 2, right: -width }[horizontal] ?? 0;
  // Goes by the ink: with an ascent of 8 and a descent of -2, "center" shifts by -3, and the
  // letters reach from -5 to 5. Other words keep the baseline at 0.
  const y = { top: -ascent, center: -(ascent + descent) / 2, bottom: -descent }[vertical] ?? 0;
  return { paths, ascent, descent, advance: [width, 0], offset: [x, y] };
}

function lettersFromLeft(font: Font, text: string, direction: string): readonly ShapedLetter[] {
  const shaped = shapeLine(text, font, { direction });
  if (shaped) return shaped;
  // What follows places glyphs from left to right, so a text from right to left has to be turned
  // first.
  const ordered = direction === 'rtl' ? turnLine(text) : text;
  const isAsTyped = direction !== '' && direction !== 'rtl';
  // Marks that only steer direction and joining would otherwise be looked up as glyphs. They stay
  // where another direction, such as "ltr", is given.
  const seen = isAsTyped ? text : ordered.replaceAll(/[\p{Bidi_Control}\p{Join_Control}]/gu, '');
  const glyphs = glyphsOf(font, seen);
  return glyphs.map((glyph, at) => {
    const next = glyphs[at + 1];
    // Kerning belongs to a pair and is added to the advance of its left glyph, so the last glyph
    // has none.
    const kerning = next ? font.getKerningValue(glyph, next) : 0;
    const advance = (glyph.advanceWidth ?? 0) + kerning;
    return { advance, glyphs: [{ index: glyph.index, x: 0, y: 0 }] };
  });
}

function glyphsOf(font: Font, text: string): readonly Glyph[] {
  try {
    return font.stringToGlyphs(text);
  } catch {
    // Some fonts, such as Noto Sans Coptic, have rules for words that the library doesn't know.
    return Array.from(text).flatMap((letter) => font.stringToGlyphs(letter));
  }
}

/** Each letter stands in the middle of a line of its own. */
function stackLetters(found: FoundFont, layout: TextLayout): LaidOutText {
  const { text, size, spacing, direction, horizontal, vertical, steps } = layout;
  const font = found.read();
  const em = emOf(size);
  const line = found.lineHeight * em;
  // Splits by what readers see as one character, so an accent stays with its letter.
  const stacked = Array.from(new Intl.Segmenter().segment(text)).flatMap(
    ({ segment }) => lettersFromLeft(font, segment, direction), // together, the font would join some
  );
  // Only the order is reversed: the column still grows downwards from 0, and the first letter of
  // the text ends up lowest.
  const ordered = direction === 'btt' ? stacked.toReversed() : stacked;
  const letters = ordered.map((letter) => pathsOf(font, letter, em, steps));
  const ranges = letters.map((letter) => rangeOf(letter, 1));
  const paths = letters.flatMap((letter, index) => {
    const [bottom, top] = ranges[index]!;
    const x = (-ordered[index]!.advance * em) / font.unitsPerEm / 2;
    // Centres the ink in its line: with a line of 10 and a letter from 0 to 8, the first y is -9,
    // so the ink reaches from -9 to -1.
    const y = -index * line * spacing - (line + top + bottom) / 2;
    return letter.map((path) => movePath(path, [x, y]));
  });
  const [left, right] = rangeOf(paths, 0);
  // The column hangs from 0 down to about this depth, so "bottom" lifts it by the whole height and
  // "center" by half.
  const height = letters.length * line * spacing;
  return {
    paths,
    ascent: Math.max(0, ...ranges.map(([, top]) => top)),
    descent: Math.min(0, ...ranges.map(([bottom]) => bottom)),
    advance: [0, -height],
    offset: [
      { left: -left, right: -right }[horizontal] ?? 0,
      { center: height / 2, bottom: height }[vertical] ?? 0,
    ],
  };
}

function movePath(path: Path, [x, y]: Point2): Path {
  return path.map(([px, py]): Point2 => [px + x, py + y]);
}

function pathsOf(font: Font, { glyphs }: ShapedLetter, em: number, steps: number): Path[] {
  // Outlines already come at the size of the em; only the offsets of glyphs within a letter are
  // still in font units.
  const scale = em / font.unitsPerEm;
  return glyphs.flatMap(({ index, x, y }) =>
    outlinesOf(font.glyphs.get(index), em, steps).map((path) =>
      movePath(path, [x * scale, y * scale]),
    ),
  );
}

function outlinesOf(glyph: Glyph, em: number, steps: number): Path[] {
  const paths: Path[] = [];
  for (const command of glyph.getPath(0, 0, em).commands) {
    // Closing adds no point, so a path doesn't repeat its start on that account.
    if (command.type === 'Z') continue;
    const end: Point2 = [command.x, -command.y];
    if (command.type === 'M') {
      paths.push([end]);
      continue;
    }
    // Relies on each outline beginning with a move, which opens the path that lines and curves
    // extend.
    const path = paths.at(-1)!;
    if (command.type === 'L') path.push(end);
    else {
      const controls: Point2[] = [[command.x1, -command.y1]];
      if (command.type === 'C') controls.push([command.x2, -command.y2]);
      // A curve starts at the last point already in the path, which makes three points for "Q" and
      // four for "C".
      path.push(...curvePoints([path.at(-1)!, ...controls, end], steps));
    }
  }
  return paths;
}
