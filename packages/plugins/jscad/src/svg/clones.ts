import { attributeOf, tags, withoutAttributes } from './attributes.ts';

const clones = /<use(\s(?:"[^"]*"|'[^']*'|[^"'<>])*?)(?:\/>|>[^]*?<\/use\s*>)/g;
const replaced = ['x', 'y', 'width', 'height', '(?:xlink:)?href'];

/**
 * Draws clones out, each as a drawing within the drawing. The library's reader knows no symbols and only originals that come
 * before their clones, and forgets a transform for a place: Inkscape writes both, and its clones lay on their originals.
 */
export function drawnClones(svg: string): string {
  if (!/<use\s/.test(svg)) return svg;
  const originals = findOriginals(svg);
  const draw = (drawing: string, outer: readonly string[]): string =>
    drawing.replace(clones, (_, attributes: string) => {
      const id = attributeOf(attributes, '(?:xlink:)?href')?.replace(/^#/, '') ?? '';
      const original = originals.get(id);
      if (original === undefined || outer.includes(id)) return '';
      const copy = (name: string) => {
        const value = attributeOf(attributes, name);
        return value ? ` ${name}="${value}"` : '';
      };
      // Where the original has a size, too, the first one counts.
      const drawn = original
        .replace(/^<(?:symbol|svg)\b/, `<svg${copy('width')}${copy('height')}`)
        .replace(/<\/symbol\s*>$/, '</svg>');
      const others = withoutAttributes(attributes, replaced);
      return `<g${others}><svg${copy('x')}${copy('y')}>${draw(drawn, [...outer, id])}</svg></g>`;
    });
  return draw(svg, []);
}

/** Everything with an id, as it is written. */
function findOriginals(svg: string): ReadonlyMap<string, string> {
  const originals = new Map<string, string>();
  const open: { readonly name: string; readonly id: string; readonly start: number }[] = [];
  for (const { index, ...match } of svg.matchAll(tags)) {
    const { 0: written, 1: closing, 2: name = '', 3: attributes = '', 4: end } = match;
    if (!closing) open.push({ name, id: attributeOf(attributes, 'id') ?? '', start: index });
    if (!closing && !end) continue;
    const at = open.findLastIndex((one) => one.name === name);
    const [element] = at < 0 ? [] : open.splice(at);
    if (element?.id) originals.set(element.id, svg.slice(element.start, index + written.length));
  }
  return originals;
}
