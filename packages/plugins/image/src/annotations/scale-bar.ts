/*
 * Chooses a round length that fills about 55% of the plate at most, and draws it as a bar with its
 * value below.
 */
import { textMarkup, chip } from './chip.ts';
import { scaleHeight, type AnnotationSlots } from './slots.ts';

/** Shows in the bottom left corner how long a round length is in the picture. */
export function scaleMarkup(
  {
    unitsPerPixel,
    lengthSymbol,
  }: { readonly unitsPerPixel: number; readonly lengthSymbol: string },
  slots: AnnotationSlots,
): string {
  const { height, inset, fontSize, scaleWidth } = slots;
  const length = niceLength(unitsPerPixel * 0.55 * scaleWidth);
  // With 0.01 units per pixel and a plate of 420 pixels, 2.31 units would fit; 2 are shown, which
  // is 200 pixels, or 100 to each side.
  const half = length / unitsPerPixel / 2;
  const chipHeight = scaleHeight(slots);
  const top = height - inset - chipHeight;
  const [x, y] = [inset + scaleWidth / 2, top + 0.36 * chipHeight];
  const stroke = Math.max(1, 0.11 * fontSize);
  const tick = (at: number) => `M${at} ${y - 2 * stroke}V${y + 2 * stroke}`;
  return (
    chip(inset, top, scaleWidth, chipHeight, fontSize) +
    `<path d="M${x - half} ${y}H${x + half}${tick(x - half)}${tick(x + half)}" fill="none" stroke="#000000" stroke-width="${stroke}" stroke-linecap="round"/>` +
    textMarkup(`${formatLength(length)} ${lengthSymbol}`, {
      x,
      y: top + 0.79 * chipHeight,
      fontSize: 0.82 * fontSize,
    })
  );
}

/** The greatest of 1, 2, 5, 10, 20 … and their fractions that is no longer. */
export function niceLength(longest: number): number {
  const power = 10 ** Math.floor(Math.log10(longest));
  // The tolerance lets 4.9999999999 count as 5, so that a rounding error does not shorten the bar
  // to 2.
  const digit = [5, 2, 1].find((digit) => digit * power <= longest * (1 + 1e-9)) ?? 1;
  return digit * power;
}

/** 0.1 + 0.2 is 0.3 for people. */
export function formatLength(length: number): string {
  // Number drops the zeros that toPrecision pads with: 0.5 becomes 0.500000 and then 0.5 again.
  return String(Number(length.toPrecision(6)));
}
