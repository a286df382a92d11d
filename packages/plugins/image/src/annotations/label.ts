/*
 * Fits a name onto a plate by estimating its width from its number of characters, and refuses one
 * that would become unreadable.
 */
import { RenderError } from '../render-error.ts';
import { textMarkup, chip } from './chip.ts';
import type { AnnotationSlots } from './slots.ts';

const SMALLEST_READABLE_FONT = 7;

/** Names the picture in its top left corner. A long name is written smaller. */
export function labelMarkup(label: string | undefined, slots: AnnotationSlots): string {
  if (label === undefined || label === '') return '';
  const { width, inset, fontSize, chipHeight } = slots;
  const padding = 1.4 * fontSize;
  const widthOfFontSizeOne = Math.max(1, 0.6 * Array.from(label).length);
  // In a picture 1000 pixels wide with a font of 25, 40 characters get (460 − 35) / 24 ≈ 17.7,
  // while 102 get 6.9 and are refused.
  const size = Math.min(fontSize, (0.46 * width - padding) / widthOfFontSizeOne);
  if (size < SMALLEST_READABLE_FONT) {
    throw new RenderError('parse', 'SVG label does not fit the top-left overlay slot');
  }
  const chipWidth = Math.ceil(widthOfFontSizeOne * size + padding);
  return (
    chip(inset, inset, chipWidth, chipHeight, fontSize) +
    textMarkup(label, { x: inset + chipWidth / 2, y: inset + 0.67 * chipHeight, fontSize: size })
  );
}
