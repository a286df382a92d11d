export type Size = readonly [width: number, height: number];

/** The attributes that tell where a drawing lies, and how large it is. */
export const placing = [
  'x',
  'y',
  'width',
  'height',
  'viewBox',
  'preserveAspectRatio',
  'transform',
] as const;

type Placing = Readonly<Partial<Record<(typeof placing)[number], string>>>;

/**
 * Of a drawing within another one: its size in its own units, and the transform that takes these to the units around it.
 * Those of the outer drawing are so many to the inch.
 */
export function placeWithin(
  { x = '0', y = '0', width = '100%', height = '100%', ...drawing }: Placing,
  outer: Size,
  unitsPerInch: number,
): { readonly size: Size; readonly transform: string } {
  const lengths = (...texts: [string, string]) =>
    texts.map((text, axis) => lengthOf(text, outer[axis]!, unitsPerInch)) as [number, number];
  const move = `${drawing.transform ?? ''} translate(${lengths(x, y).join(' ')})`;
  const [roomWidth, roomHeight] = lengths(width, height);
  const box = readViewBox(drawing.viewBox);
  if (!box) return { size: [roomWidth, roomHeight], transform: move };
  const [left, top, ...size] = box;
  const room: Size = [roomWidth || size[0], roomHeight || size[1]]; // the page may have no size to fill
  const { scales, margins } = fitBox(size, room, drawing.preserveAspectRatio);
  return {
    size,
    transform: `${move} translate(${margins.join(' ')}) scale(${scales.join(' ')}) translate(${-left} ${-top})`,
  };
}

type ViewBox = readonly [left: number, top: number, width: number, height: number];

export function readViewBox(text = ''): ViewBox | undefined {
  const box = text
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const isBox = box.length === 4 && box.every(Number.isFinite) && box[2]! > 0 && box[3]! > 0;
  return isBox ? (box as unknown as ViewBox) : undefined;
}

/** How much of the free room lies before a drawing that is narrower or lower than its place. */
const shares: Readonly<Record<string, number>> = { Min: 0, Mid: 0.5, Max: 1 };

/** How a drawing is scaled to its room, and what stays free to its left and above it. */
export function fitBox(box: Size, room: Size, preserveAspectRatio = '') {
  const ratios = [room[0] / box[0], room[1] / box[1]] as const;
  const one = preserveAspectRatio.includes('slice') ? Math.max(...ratios) : Math.min(...ratios);
  const scales = /^\s*none\b/.test(preserveAspectRatio) ? ratios : ([one, one] as const);
  const [, ...sides] = /x(M\w\w)Y(M\w\w)/.exec(preserveAspectRatio) ?? [];
  const marginAt = (axis: 0 | 1) =>
    (room[axis] - box[axis] * scales[axis]) * (shares[sides[axis] ?? 'Mid'] ?? 0.5);
  return { scales, margins: [marginAt(0), marginAt(1)] as const };
}

const inches: Readonly<Record<string, number>> = {
  mm: 1 / 25.4,
  cm: 1 / 2.54,
  in: 1,
  pt: 1 / 72,
  pc: 1 / 6,
};

function lengthOf(text: string, whole: number, unitsPerInch: number): number {
  const [, number, unit = ''] = /^([-+\d.e]+?)([a-z%]*)$/i.exec(text.trim()) ?? [];
  const size = unit === '%' ? whole / 100 : (inches[unit] ?? 1 / unitsPerInch) * unitsPerInch;
  return (Number(number) || 0) * size;
}
