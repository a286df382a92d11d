import { formatSvgNumber } from '@zorlen/gltf';
import type { ModelWriter } from './contract.ts';
import { outlinesOf, type Outline } from './outlines.ts';

/** The outlines of a flat model as one path for each colour, on a page of its size. */
export const writeSvg: ModelWriter = ({ document, name }) => {
  const outlines = outlinesOf(document);
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of outlines.flatMap(({ points }) => points)) {
    [left, right] = [Math.min(left, x), Math.max(right, x)];
    [top, bottom] = [Math.min(top, -y), Math.max(bottom, -y)]; // pictures have their y downwards
  }
  const [width, height] = [right - left, bottom - top].map(formatSvgNumber);
  const viewBox = `${formatSvgNumber(left)} ${formatSvgNumber(top)} ${width} ${height}`;
  const paths = Array.from(
    Map.groupBy(outlines, ({ color }) => color),
    ([color = 'black', alike]) =>
      `<path fill="none" stroke="${color}" stroke-width="0.1" d="${alike.map(pathOf).join(' ')}"/>\n`,
  );
  // Without units, programs take a millimetre for a pixel.
  const text = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}mm" height="${height}mm" viewBox="${viewBox}">
${paths.join('')}</svg>
`;
  return [{ name: `${name}.svg`, bytes: new TextEncoder().encode(text) }];
};

function pathOf({ points, isClosed }: Outline): string {
  const corners = points.map(([x, y]) => `${formatSvgNumber(x)} ${formatSvgNumber(-y)}`);
  return `M${corners.join(' L')}${isClosed ? ' Z' : ''}`;
}
