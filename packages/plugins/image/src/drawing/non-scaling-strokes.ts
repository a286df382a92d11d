import { DOMParser, XMLSerializer, type Element } from '@xmldom/xmldom';

const NON_SCALING = 'non-scaling-stroke';

/**
 * Drawings ask for lines that are equally wide at any size, which the rasteriser doesn't know. So their widths and
 * dashes are divided by what the drawing will be scaled by.
 */
export function keepStrokeWidths(svg: string, scale: number): string {
  if (!svg.includes(NON_SCALING)) return svg;
  const document = new DOMParser().parseFromString(svg, 'image/svg+xml');
  for (const element of Array.from(document.getElementsByTagName('*'))) {
    if (propertyOf(element, 'vector-effect') !== NON_SCALING) continue;
    const ancestry = ancestryOf(element);
    const factor = ancestry.reduce((product, { transform }) => product * scaleOf(transform), scale);
    const inherited = (name: string) =>
      ancestry.map((ancestor) => propertyOf(ancestor.element, name)).find(Boolean);
    const divide = (lengths: string) =>
      lengths.replace(/[\d.]+(?:e[+-]?\d+)?/gi, (length) => String(Number(length) / factor));
    const width = divide(inherited('stroke-width') ?? '1');
    const dashes = divide(inherited('stroke-dasharray') ?? 'none');
    const style = element.getAttribute('style');
    // The last word on a property counts, and the style more than any attribute.
    const declarations = [`stroke-width:${width}`, `stroke-dasharray:${dashes}`];
    element.setAttribute('style', [...(style ? [style] : []), ...declarations].join(';'));
  }
  return new XMLSerializer().serializeToString(document);
}

/** The element, its parent, and so on. */
function ancestryOf(element: Element): { element: Element; transform: string | null }[] {
  const ancestry = [];
  for (let node: Element | null = element; node; node = node.parentElement) {
    ancestry.push({ element: node, transform: node.getAttribute('transform') });
  }
  return ancestry;
}

function propertyOf(element: Element, name: string): string | undefined {
  const declared = (element.getAttribute('style') ?? '')
    .split(';')
    .findLast((declaration) => declaration.split(':')[0]?.trim() === name);
  return declared?.split(':')[1]?.trim() ?? element.getAttribute(name) ?? undefined;
}

/** How much longer lines become, in the mean of both directions. */
function scaleOf(transform: string | null): number {
  let area = 1;
  for (const [, name, list = ''] of (transform ?? '').matchAll(/(\w+)\s*\(([^)]*)\)/g)) {
    const [a = 1, b = 0, c = 0, d = 1] = list
      .split(/[\s,]+/)
      .filter(Boolean)
      .map(Number);
    if (name === 'matrix') area *= a * d - b * c;
    if (name === 'scale') area *= a * (list.trim().search(/[\s,]/) < 0 ? a : b);
  }
  return Math.sqrt(Math.abs(area)) || 1;
}
