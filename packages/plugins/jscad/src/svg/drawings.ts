import { attributeOf, tags, withoutAttributes } from './attributes.ts';

const placing = ['x', 'y', 'width', 'height', 'viewBox', 'preserveAspectRatio', 'transform'];

/**
 * Writes drawings within the drawing as groups that are moved and scaled to their place. The library's reader leaves them
 * out, and gives the rest their scale.
 */
export function plainDrawings(svg: string): string {
  const sizes: (readonly number[])[] = [];
  return svg.replace(tags, (written: string, closing, name: string, attributes: string, end) => {
    if (name !== 'svg') return written;
    const [outer] = sizes;
    if (closing) {
      sizes.shift();
      return sizes.length > 0 ? '</g>' : written;
    }
    const { size, transform } = placeOf(attributes, outer ?? [0, 0]);
    if (!end) sizes.unshift(size);
    if (!outer) return written;
    return `<g transform="${transform}"${withoutAttributes(attributes, placing)}${end}>`;
  });
}

/** The drawing's size in its own units, and what takes these to the ones around it. */
function placeOf(attributes: string, outer: readonly number[]) {
  const valueOf = (name: string) => attributeOf(attributes, name);
  const lengths = (names: readonly string[], missing: string) =>
    names.map((name, axis) => lengthOf(valueOf(name) ?? missing, outer[axis]!));
  const place = lengths(['x', 'y'], '0');
  const room = lengths(['width', 'height'], '100%');
  const [left = 0, top = 0, ...box] = (valueOf('viewBox') ?? '').split(/[\s,]+/).map(Number);
  const fit = valueOf('preserveAspectRatio') ?? '';
  const move = `${valueOf('transform') ?? ''} translate(${place.join(' ')})`;
  if (!(box[0]! > 0 && box[1]! > 0)) return { size: room, transform: move };
  const ratios = room.map((length, axis) => length / box[axis]!);
  const one = fit.includes('slice') ? Math.max(...ratios) : Math.min(...ratios);
  const scales = fit.startsWith('none') ? ratios : [one, one];
  const [, ...sides] = /x(M\w\w)Y(M\w\w)/.exec(fit) ?? [];
  const margins = room.map(
    (length, axis) => (length - box[axis]! * scales[axis]!) * (shares[sides[axis] ?? 'Mid'] ?? 0.5),
  );
  return {
    size: box,
    transform: `${move} translate(${margins.join(' ')}) scale(${scales.join(' ')}) translate(${-left} ${-top})`,
  };
}

/** How much of the free room lies before a drawing that is narrower or lower than its place. */
const shares: Readonly<Record<string, number>> = { Min: 0, Mid: 0.5, Max: 1 };

/** In units of a drawing without a `viewBox`, of which the library's reader takes 90 to the inch. */
const units: Readonly<Record<string, number>> = {
  mm: 90 / 25.4,
  cm: 90 / 2.54,
  in: 90,
  pt: 90 / 72,
  pc: 90 / 6,
};

function lengthOf(text: string, whole: number): number {
  const [, number, unit = ''] = /^([-+\d.e]+?)([a-z%]*)$/i.exec(text) ?? [];
  return (Number(number) || 0) * (unit === '%' ? whole / 100 : (units[unit] ?? 1));
}
