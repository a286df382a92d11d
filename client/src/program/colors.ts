import { Color } from 'three';

/** The colour as the lists of a geometry have it: three numbers up to 255. */
export function rgbOf(color: string): number[] {
  const { r, g, b } = new Color(color);
  return [r, g, b].map((part) => Math.round(part * 255));
}
