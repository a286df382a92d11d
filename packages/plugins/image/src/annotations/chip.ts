import { escapeSvgAttribute } from '@zorlen/gltf';

/** The plate behind an annotation, so that it can be read on whatever it covers. */
export function chip(
  x: number,
  y: number,
  width: number,
  height: number,
  fontSize: number,
): string {
  const radius = 0.55 * fontSize;
  return `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}" fill="#FFFFFF" fill-opacity="0.85" stroke="#000000" stroke-opacity="0.2"/>`;
}

export interface TextPlace {
  /** Where the text begins, or its middle. */
  readonly x: number;
  /** The height of the line that the letters stand on. */
  readonly y: number;
  readonly fontSize: number;
  readonly color?: string;
  readonly anchor?: 'start' | 'middle';
}

export function textMarkup(
  text: string,
  { x, y, fontSize, color = '#000000', anchor = 'middle' }: TextPlace,
): string {
  return `<text x="${x}" y="${y}" font-family="Geist" font-size="${fontSize}" fill="${color}" text-anchor="${anchor}">${escapeSvgAttribute(text)}</text>`;
}
