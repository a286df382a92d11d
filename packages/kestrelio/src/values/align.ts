import type { BoundBox } from './box.ts';
import { _typeName } from './text.ts';
import { Vector } from './vector.ts';

/** Which side of a shape lies at the origin, or whether its middle does. */
export const Align = { MIN: 'min', CENTER: 'center', MAX: 'max' } as const;
export type Align = (typeof Align)[keyof typeof Align];

/** One alignment for all axes, or one for each. An axis with null is left alone. */
export type AlignSetting = Align | null | readonly (Align | null)[];

/** By how much a box must be moved to be aligned along the first `axes` axes. */
export function alignmentOffset(
  { min, max }: BoundBox,
  align: AlignSetting | undefined,
  axes = 3,
): Vector {
  const [lows, highs] = [min.toArray(), max.toArray()];
  const offsets = lows.map((low, axis) => {
    const setting = typeof align === 'object' ? align?.[axis] : align;
    if (axis >= axes || setting === null || setting === undefined) return 0;
    const high = highs[axis]!;
    if (setting === Align.MIN) return -low;
    if (setting === Align.MAX) return -high;
    if (setting === Align.CENTER) return -(low + high) / 2;
    const given = typeof setting === 'string' ? `"${String(setting)}"` : `a ${_typeName(setting)}`;
    throw new TypeError(
      `align takes "min", "center", "max" or null, or one of them for each axis, not ${given}`,
    );
  });
  return new Vector(offsets);
}
