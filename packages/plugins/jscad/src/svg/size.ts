import { attributeOf } from './attributes.ts';

const rootTag = /<svg\s[^>]*>/;

/**
 * Gives a drawing a width and a height of its own shape, as large as fits into the written ones: the library's reader
 * stretches it to these, and takes one that is missing for another size. It also takes 90 pixels to the inch, where browsers
 * take 96. That stays, since people have scaled their models by it.
 */
export function plainSize(svg: string): string {
  return svg.replace(rootTag, (tag) => {
    const [, , ...sides] = (attributeOf(tag, 'viewBox') ?? '').split(/[\s,]+/).map(Number);
    const [boxWidth = 0, boxHeight = 0] = sides;
    const isStretched = attributeOf(tag, 'preserveAspectRatio') === 'none';
    if (isStretched || !(boxWidth > 0 && boxHeight > 0)) return tag;
    const lengths = ['width', 'height'].flatMap((name, index) => {
      const length = /^(\d*\.?\d+)(?:px|([a-z]*))$/i.exec(attributeOf(tag, name) ?? '');
      return length ? [{ scale: Number(length[1]) / sides[index]!, unit: length[2] ?? '' }] : [];
    });
    const [first, second = first] = lengths;
    if (!first || first.unit !== second!.unit) return tag;
    const scale = Math.min(first.scale, second!.scale);
    const size = `width="${boxWidth * scale}${first.unit}" height="${boxHeight * scale}${first.unit}"`;
    return tag
      .replaceAll(/\s(?:width|height)\s*=\s*(?:"[^"]*"|'[^']*')/g, '')
      .replace('<svg', `<svg ${size}`);
  });
}
