import { ObjectValue } from '../values/values.ts';
import type { FoundFont } from './font-book.ts';
import { emOf, layOut, rangeOf, type TextLayout } from './layout.ts';

const STEPS = 8; // of a curve, whose ends mostly are its outermost points

/** What `textmetrics` gives: how much room a text takes, and where it begins and ends. */
export function measureText(font: FoundFont, layout: Omit<TextLayout, 'steps'>): ObjectValue {
  const { paths, ascent, descent, offset, advance } = layOut(font, { ...layout, steps: STEPS });
  const [left, right] = rangeOf(paths, 0);
  const [bottom, top] = rangeOf(paths, 1);
  return new ObjectValue({
    position: [left + offset[0], bottom + offset[1]],
    size: [right - left, top - bottom],
    ascent,
    descent,
    offset,
    advance,
  });
}

/** What `fontmetrics` gives: the measures that all texts in a font have in common. */
export function measureFont(found: FoundFont, size: number): ObjectValue {
  const { family, style } = found;
  const { ascender, descender, unitsPerEm, tables } = found.read();
  const { head, hhea } = tables;
  const scale = emOf(size) / unitsPerEm;
  return new ObjectValue({
    nominal: new ObjectValue({ ascent: ascender * scale, descent: descender * scale }),
    max: new ObjectValue({ ascent: head.yMax * scale, descent: head.yMin * scale }),
    interline: (ascender - descender + hhea.lineGap) * scale,
    font: new ObjectValue({ family, style }),
  });
}
