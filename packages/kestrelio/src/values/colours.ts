import { getOwn } from '@zorlen/core';
import { cssColorNames } from '@zorlen/gltf/css-color-names';

/** Names of colours with their hexadecimal form. */
export const NAMED: Readonly<Record<string, string>> = cssColorNames;

/**
 * Red, green and blue from 0 to 1, of a name ("Steel Blue"), a hexadecimal text ("#4682b4", "#48b") or
 * three numbers, on a scale to 255 when one of them is above 1.
 */
export function toRgb(
  color: string | readonly number[],
): [red: number, green: number, blue: number] {
  if (typeof color === 'string') return readText(color);
  const channels = Array.isArray(color) ? color.slice(0, 3).map(Number) : [];
  if (channels.length < 3 || !channels.every(Number.isFinite)) {
    throw new TypeError('a color is a name, a text such as "#4682b4", or three numbers');
  }
  const scale = Math.max(...channels) > 1 ? 255 : 1;
  return channels.map((channel) => channel / scale) as [number, number, number];
}

function readText(color: string): [number, number, number] {
  const hex = (getOwn(NAMED, color.toLowerCase().replaceAll(' ', '')) ?? color).replace(/^#+/, '');
  const digits = /^[\da-f]{3}$/i.test(hex) ? hex.replaceAll(/./g, '$&$&') : hex;
  if (!/^[\da-f]{6}$/i.test(digits)) throw new RangeError(`unknown color '${color}'`);
  return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16) / 255) as [
    number,
    number,
    number,
  ];
}
