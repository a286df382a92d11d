import { getOwn } from '@zorlen/core';

// The texts that the drawings of all kernels are made of.

const DASH_ARRAYS: Readonly<Record<string, string>> = { dots: '1 2', dashes: '5 5' };

/** The number without an exponent or needless digits; drawings are in millimetres. */
export function formatSvgNumber(value: number): string {
  return String(Number(value.toFixed(6)) + 0);
}

/** Makes the text safe between double quotes. */
export function escapeSvgAttribute(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('"', '&quot;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;');
}

/** The dashes of a stroke type; nothing for a solid line, which every unknown type is too. */
export function strokeDashArray(strokeType: string | undefined): string | undefined {
  return strokeType === undefined ? undefined : getOwn(DASH_ARRAYS, strokeType);
}
