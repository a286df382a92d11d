/*
 * Reads CSS colours and converts channels between sRGB and linear light. Each notation is parsed
 * into fractions, which may lie outside 0 to 1 until `normalizeColor` clamps them and writes the
 * hex digits. The linear tuple is built from that normal form, so it accepts the same notations.
 */
import { getOwn } from '@zorlen/core';
import { cssColorNames } from './css-color-names.ts';

/** A CSS colour as "#rrggbb" and its alpha: a name, "#rgb", "#rrggbb", "rgb(...)" or "hsl(...)". */
export function normalizeColor(color: string): { color: string; alpha: number } {
  const text = color.trim().toLowerCase();
  // A name is looked up only if the text is no function, and its table entry goes through
  // `parseHex` like a written hex colour.
  const parsed = text.startsWith('#')
    ? parseHex(text)
    : (parseFunction(text) ?? parseHex(getOwn(cssColorNames, text) ?? ''));
  if (parsed === undefined) {
    throw new TypeError(
      `Unknown colour "${color}". Use a CSS colour name, "#rrggbb", "rgb(...)" or "hsl(...)".`,
    );
  }
  const [red, green, blue, alpha] = parsed;
  // Clamping comes before rounding, so each channel fits two digits; the padding keeps 0 as "00".
  const digits = [red, green, blue].map((channel) =>
    Math.round(clamp(channel) * 255)
      .toString(16)
      .padStart(2, '0'),
  );
  return { color: `#${digits.join('')}`, alpha: clamp(alpha) };
}

/** The colour in linear light, as glTF factors have it. */
export function srgbHexToLinearTuple(
  hex: string,
  alpha: number,
): [red: number, green: number, blue: number, alpha: number] {
  // An alpha within the text is dropped here; the result carries the `alpha` argument as it was
  // given.
  const rgb = Number.parseInt(normalizeColor(hex).color.slice(1), 16);
  const channels = [rgb >> 16, (rgb >> 8) & 0xff, rgb & 0xff];
  const [red = 0, green = 0, blue = 0] = channels.map((channel) => srgbToLinear(channel / 255));
  return [red, green, blue, alpha];
}

/** One channel of a colour, from 0 to 1. */
export function srgbToLinear(value: number): number {
  // The sRGB curve is a straight line near black and a power above it. `linearToSrgb` is its
  // inverse, with the limit given in linear light.
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

/** One channel of a colour in linear light, as it is stored in sRGB. */
export function linearToSrgb(value: number): number {
  return value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055;
}

/** Red, green, blue and alpha from 0 to 1. */
type Rgba = [red: number, green: number, blue: number, alpha: number];

function parseHex(text: string): Rgba | undefined {
  if (!/^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/.test(text)) return undefined;
  // Three or four digits take one per channel, six or eight take two.
  const width = text.length > 5 ? 2 : 1;
  const channel = (index: number) => {
    const digits = text.slice(1 + index * width, 1 + (index + 1) * width);
    // No digits are left for an alpha that was not written, which makes it opaque. Otherwise the
    // divisor is 15 or 255, so "f" and "ff" both give 1.
    return digits === '' ? 1 : Number.parseInt(digits, 16) / (16 ** width - 1);
  };
  return [channel(0), channel(1), channel(2), channel(3)];
}

function parseFunction(text: string): Rgba | undefined {
  // Without a match `inner` is empty, no values come out, and the count below refuses the text.
  const [, model, inner = ''] = /^(rgb|hsl)a?\(([^()]*)\)$/.exec(text) ?? [];
  // Spaces, commas and slashes all separate alike, so "255 136 0 / 25%" gives four values.
  const values = inner.split(/[\s,/]+/).filter((value) => value !== '');
  if (values.length < 3 || values.length > 4 || !values.every(isAmount)) return undefined;
  const [first, second, third, alpha = '1'] = values as [string, string, string, string?];
  const channels =
    model === 'rgb'
      ? [fractionOf(first, 255), fractionOf(second, 255), fractionOf(third, 255)]
      : hslToRgb(Number.parseFloat(first), fractionOf(second, 100), fractionOf(third, 100));
  return [...channels, fractionOf(alpha, 1)] as Rgba;
}

function isAmount(value: string): boolean {
  return /^[+-]?(?:\d+\.?\d*|\.\d+)(?:%|deg)?$/.test(value);
}

function fractionOf(value: string, whole: number): number {
  // A percentage ignores `whole`: "50%" is 0.5 for any channel, while "136" of 255 is about 0.533.
  return Number.parseFloat(value) / (value.endsWith('%') ? 100 : whole);
}

/** Takes the hue in degrees. */
function hslToRgb(hue: number, saturation: number, lightness: number): number[] {
  // For hsl(210deg 50% 40%) the reach is 0.5 * 0.4 = 0.2, so channels lie between 0.2 and 0.6. The
  // sectors 7, 3 and 11 give 0.2, 0.4 and 0.6, which is #336699.
  const reach = saturation * Math.min(lightness, 1 - lightness);
  return [0, 8, 4].map((offset) => {
    // The second remainder brings negative hues into 0 to 12, as `%` keeps the sign: a hue of -30
    // gives -1, then 11.
    const sector = (((offset + hue / 30) % 12) + 12) % 12;
    return lightness - reach * Math.max(-1, Math.min(sector - 3, 9 - sector, 1));
  });
}

function clamp(value: number): number {
  return Math.min(1, Math.max(0, value));
}
