/*
 * Draws two arrows on a plate as SVG text. All places are measured from the square that the slots
 * reserve, and the axes of a scene share the colours.
 */
import { textMarkup, chip } from './chip.ts';
import type { AnnotationSlots } from './slots.ts';

export const axisColors = { x: '#FF0000', y: '#008000', z: '#0000FF' } as const;

/** Shows in the bottom right corner where x and y grow in a drawing. */
export function axesMarkup(slots: AnnotationSlots): string {
  const { width, height, inset, fontSize, axesSide: side } = slots;
  if (side === 0) return '';
  const [left, top] = [width - inset - side, height - inset - side];
  // The origin sits low and left on the plate, as y grows downwards in SVG: a side of 180 at (790,
  // 790) puts it at (840.4, 919.6).
  const [x, y] = [left + 0.28 * side, top + 0.72 * side];
  const length = 0.46 * side;
  const stroke = Math.max(2, 0.13 * fontSize);
  const arrow = Math.max(4, 0.35 * fontSize);
  const line = (path: string, color: string) =>
    `<path d="${path}" fill="none" stroke="${color}" stroke-width="${stroke}" stroke-linecap="round"/>`;
  // Here the lines end and the arrowheads begin. Up means a smaller y: 919.6 − 82.8 = 836.8.
  const [right, up] = [x + length, y - length];
  return (
    chip(left, top, side, side, fontSize) +
    line(`M${x} ${y}H${right}`, axisColors.x) +
    `<path d="M${right} ${y - arrow / 2}L${right + arrow} ${y}L${right} ${y + arrow / 2}Z" fill="${axisColors.x}"/>` +
    line(`M${x} ${y}V${up}`, axisColors.y) +
    `<path d="M${x - arrow / 2} ${up}L${x} ${up - arrow}L${x + arrow / 2} ${up}Z" fill="${axisColors.y}"/>` +
    textMarkup('+X', {
      x: right + 0.5 * arrow,
      y: y + 0.35 * fontSize,
      fontSize,
      color: axisColors.x,
      anchor: 'start',
    }) +
    textMarkup('+Y', {
      x: x - 0.45 * fontSize,
      y: up - 0.45 * arrow,
      fontSize,
      color: axisColors.y,
      anchor: 'start',
    })
  );
}
