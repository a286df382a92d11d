import { placeWithin, placing, type Size } from '@zorlen/openscad/svg-places';
import { attributeOf, tags, withoutAttributes } from './attributes.ts';

const UNITS_PER_INCH = 90; // of a drawing without a `viewBox`, as the library's reader takes them

/**
 * Writes drawings within the drawing as groups that are moved and scaled to their place. The library's reader leaves them
 * out, and gives the rest their scale.
 */
export function plainDrawings(svg: string): string {
  const sizes: Size[] = [];
  return svg.replace(tags, (written: string, closing, name: string, attributes: string, end) => {
    if (name !== 'svg') return written;
    const [outer] = sizes;
    if (closing) {
      sizes.shift();
      return sizes.length > 0 ? '</g>' : written;
    }
    const place = Object.fromEntries(
      placing.flatMap((key) => {
        const value = attributeOf(attributes, key);
        return value === undefined ? [] : [[key, value]];
      }),
    );
    const { size, transform } = placeWithin(place, outer ?? [0, 0], UNITS_PER_INCH);
    if (!end) sizes.unshift(size);
    if (!outer) return written;
    return `<g transform="${transform}"${withoutAttributes(attributes, placing)}${end}>`;
  });
}
