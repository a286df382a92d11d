import { attributeOf } from './attributes.ts';

const clone = /<use(\s[^<>]*?)(\/?>)/g;
const replaced = /\s(?:x|y|transform|(?:xlink:)?href)\s*=\s*(?:"[^"]*"|'[^']*')/g;

/**
 * Writes the place of each clone into its transform. The library's reader forgets a move for the place: Inkscape writes both,
 * and its clones lay on their originals. It also knows only the older name of the reference.
 */
export function plainClones(svg: string): string {
  return svg.replace(clone, (_, attributes: string, end: string) => {
    const valueOf = (name: string) => attributeOf(attributes, name);
    const place = ['x', 'y'].map((name) => Number.parseFloat(valueOf(name) ?? '0') || 0);
    const transform = `${valueOf('transform') ?? ''} translate(${place.join(' ')})`;
    const original = valueOf('href') ?? valueOf('xlink:href') ?? '';
    const others = attributes.replaceAll(replaced, '');
    return `<use transform="${transform}" xlink:href="${original}"${others}${end}`;
  });
}
