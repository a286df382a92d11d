/*
 * Draws polylines as one SVG picture, with a path for each entry and a view box around them all.
 * Paths and box take their points through the same conversion to page coordinates, and must go on
 * doing so, or the lines would leave the box.
 */
import { escapeSvgAttribute, formatSvgNumber, strokeDashArray } from '@zorlen/gltf';
import type { DrawingEntry } from './handle.ts';

export interface SvgDrawing {
  readonly format: 'svg';
  readonly units: { readonly length: 'mm' };
  /** The drawing's name, where the document has no other one. */
  readonly name?: string;
  readonly content: string;
}

const MARGIN = 0.02; // of the larger side

/** The drawings in one picture, as seen from above. */
export function renderDrawing(entries: readonly DrawingEntry[]): SvgDrawing {
  if (entries.length === 0) {
    throw new TypeError('SMLib SVG render requires at least one edge or wire.');
  }
  const paths = entries.map(renderPath).join('');
  const content = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBoxOf(entries)}">${paths}</svg>`;
  // The cast holds because an empty list has thrown above. The name is kept only for a single
  // entry, as several have none in common.
  const [{ name }] = entries as [DrawingEntry];
  return { format: 'svg', units: { length: 'mm' }, ...(entries.length === 1 && { name }), content };
}

function renderPath({ polylines, color, opacity, strokeType }: DrawingEntry): string {
  // Each polyline starts with its own M, so no line is drawn from the end of one to the start of
  // the next.
  const lines = polylines.map((points) =>
    points
      .map(onPage)
      .map(
        ([x, y], index) => `${index === 0 ? 'M' : 'L'}${formatSvgNumber(x)} ${formatSvgNumber(y)}`,
      )
      .join(' '),
  );
  const attributes = {
    d: lines.join(' '),
    fill: 'none',
    stroke: color ?? 'currentColor',
    'stroke-width': '1',
    'vector-effect': 'non-scaling-stroke', // lines are as wide on the screen however far one zooms
    opacity,
    'stroke-dasharray': strokeDashArray(strokeType),
  };
  // Options that weren't given are dropped here, or they would appear as the text "undefined".
  const texts = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => ` ${name}="${escapeSvgAttribute(String(value))}"`);
  return `<path${texts.join('')}/>`;
}

function viewBoxOf(entries: readonly DrawingEntry[]): string {
  // Starting from the infinities, the first point sets all four sides.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { polylines } of entries) {
    for (const [x, y] of polylines.flat().map(onPage)) {
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = Math.max(bottom, y);
    }
  }
  const [width, height] = [right - left, bottom - top];
  // The 1 keeps the box from having no size: a point at 3, 4 gets a margin of 0.02 and a box 0.04
  // wide.
  const margin = Math.max(width, height, 1) * MARGIN;
  return [left - margin, top - margin, width + 2 * margin, height + 2 * margin]
    .map(formatSvgNumber)
    .join(' ');
}

/** Models have their y upwards. */
function onPage([x = 0, y = 0]: readonly number[]): readonly [number, number] {
  // SVG counts y downwards, hence the minus. A third coordinate is ignored, and a missing one is
  // 0.
  return [x, -y];
}
