import { attributeOf } from './attributes.ts';

const roundedRectangle = /<rect(?=[^<>]*\sr[xy]\s*=)([^<>]*?)(?:\/>|>([^]*?)<\/rect\s*>)/g;

/**
 * Writes rectangles with round corners as paths. The library's reader refuses those that have no straight line left at a
 * side, such as slots, and makes the corners as high as they are wide.
 */
export function plainCorners(svg: string): string {
  return svg.replace(roundedRectangle, (written: string, attributes: string, children = '') => {
    const at = (name: string, missing = 0) => Number(attributeOf(attributes, name) ?? missing);
    const [x, y, width, height] = [at('x'), at('y'), at('width'), at('height')];
    const rx = Math.min(at('rx', at('ry')), width / 2);
    const ry = Math.min(at('ry', at('rx')), height / 2);
    if (!(rx > 0 && ry > 0) || Number.isNaN(x + y)) return written; // square, or with units
    const corner = `a${rx} ${ry} 0 0 0`;
    const data = [
      `M${x + rx} ${y}${corner} ${-rx} ${ry}v${height - 2 * ry}${corner} ${rx} ${ry}`,
      `h${width - 2 * rx}${corner} ${rx} ${-ry}v${2 * ry - height}${corner} ${-rx} ${-ry}z`,
    ];
    return `<path d="${data.join('')}"${attributes}>${children}</path>`;
  });
}
