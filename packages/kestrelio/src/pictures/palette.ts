import type { Color } from './bitmap-text.ts';

const rgb = (red: number, green: number, blue: number): Color => [
  red / 255,
  green / 255,
  blue / 255,
];

export const WHITE: Color = [1, 1, 1];
/** The colour of bodies without one of their own. */
export const BODY = rgb(172, 192, 214);
export const EDGE = rgb(38, 44, 54);
export const SMOOTH_EDGE = rgb(84, 94, 110);
export const HIDDEN_EDGE = rgb(150, 158, 170);
export const CENTER_LINE = rgb(200, 60, 60);
export const CURVE = rgb(30, 95, 175);
export const HIGHLIGHT = rgb(255, 140, 20);
export const HIGHLIGHT_LINE = rgb(225, 95, 0);
export const MARKER = rgb(200, 30, 80);
export const LABEL = rgb(55, 62, 74);
export const DIVIDER = rgb(205, 210, 218);
export const HATCH = rgb(95, 104, 118);
export const ZEBRA_LIGHT: Color = [0.96, 0.96, 0.96];
export const ZEBRA_DARK: Color = [0.08, 0.08, 0.1];
export const AXES: readonly Color[] = [rgb(200, 40, 40), rgb(40, 150, 40), rgb(40, 70, 200)];

/** The colour of a text or line on its own, made light where the background is dark. */
export function _inkOn([red, green, blue]: Color, ink: Color): Color {
  const isDark = 0.299 * red + 0.587 * green + 0.114 * blue < 0.4;
  return isDark ? [1 - ink[0], 1 - ink[1], 1 - ink[2]] : ink;
}
