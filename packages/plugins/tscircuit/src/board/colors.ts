/*
 * Settles the mask and silkscreen colours of a board's two sides from loosely typed circuit
 * fields. A side's own field is read first and the common field where that one is null or missing;
 * the text is then matched against the presets and parsed as CSS notation. What stays unresolved
 * falls back to a default, and the bottom side falls back to the top. Results stay in sRGB, so
 * they must be made linear before they go into a glTF material.
 */
import type { CircuitElement } from '../circuit-json.ts';

/** Red, green and blue in sRGB, from 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number];

export interface BoardColors {
  readonly maskColor: Color;
  readonly bottomMaskColor: Color;
  readonly silkColor: Color;
  readonly bottomSilkColor: Color;
}

type Presets = Readonly<Record<string, Color>>;

const maskPresets = {
  green: [0.04, 0.33, 0.18],
  red: [0.62, 0.08, 0.1],
  blue: [0.05, 0.2, 0.48],
  purple: [0.28, 0.1, 0.42],
  yellow: [0.82, 0.66, 0.1],
  black: [0.08, 0.08, 0.09],
  white: [0.93, 0.93, 0.91],
} as const satisfies Presets;

const silkPresets = {
  white: [0.95, 0.95, 0.93],
  black: [0.07, 0.07, 0.07],
  yellow: [0.9, 0.8, 0.25],
} as const satisfies Presets;

/** A preset's name, "#00ff00" or "rgb(0, 255, 0)"; nothing for anything else. */
export function parseCssColor(value: unknown, presets: Presets): Color | undefined {
  if (typeof value !== 'string') return undefined;
  const text = value.trim().toLowerCase();
  // The own-property check keeps inherited names such as "constructor" from passing as presets.
  if (Object.hasOwn(presets, text)) return presets[text];
  if (/^#[0-9a-f]{6}$/.test(text)) {
    // Skips the "#" and reads two digits at a time: "#00ff00" gives 0, 255 and 0, hence [0, 1, 0].
    const bytes = [1, 3, 5].map((at) => Number.parseInt(text.slice(at, at + 2), 16));
    return toColor(bytes);
  }
  const parts = /^rgba?\(([^)]*)\)$/.exec(text)?.[1]?.split(',');
  // A fourth part, the alpha of rgba(), is parsed too, but toColor drops it.
  return parts && toColor(parts.map((part) => Number.parseFloat(part) || 0));
}

function toColor([red = 0, green = 0, blue = 0]: readonly number[]): Color {
  return [red / 255, green / 255, blue / 255];
}

/** The colours of a board's sides. What it says of both sides holds where it says nothing of one. */
export function boardColorsOf(board: CircuitElement | undefined): BoardColors {
  const colorAt = (field: string, common: string, presets: Presets) =>
    parseCssColor(board?.[field] ?? board?.[common], presets);
  const maskAt = (field: string) => colorAt(field, 'solder_mask_color', maskPresets);
  const silkAt = (field: string) => colorAt(field, 'silkscreen_color', silkPresets);

  const maskColor = maskAt('top_solder_mask_color') ?? maskPresets.green;
  // The sum runs from 0 to 3. White mask adds up to 2.77 and gets black silkscreen; yellow reaches
  // 1.58 and keeps white.
  const isLight = maskColor[0] + maskColor[1] + maskColor[2] > 2;
  const silkColor =
    silkAt('top_silkscreen_color') ?? (isLight ? silkPresets.black : silkPresets.white);
  return {
    maskColor,
    bottomMaskColor: maskAt('bottom_solder_mask_color') ?? maskColor,
    silkColor,
    bottomSilkColor: silkAt('bottom_silkscreen_color') ?? silkColor,
  };
}

/** Moves the colour towards white by a fraction of the way. */
export function lighten(color: Color, fraction: number): Color {
  return color.map((part) => part + (1 - part) * fraction) as unknown as Color;
}

export function css(color: Color): string {
  return `rgb(${color.map((part) => Math.round(part * 255)).join(', ')})`;
}
