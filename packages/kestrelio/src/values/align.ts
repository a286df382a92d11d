import type { BoundBox } from './box.ts';
import { _typeName } from './text.ts';
import { Vector } from './vector.ts';

/** Which side of a shape lies at the origin, or whether its middle does. */
export const Align = { MIN: 'min', CENTER: 'center', MAX: 'max' } as const;
export type Align = (typeof Align)[keyof typeof Align];

/** One alignment for all axes, or one for each. An axis with null is left alone. */
export type AlignSetting = Align | null | readonly (Align | null)[];

/** How far a box must be moved to be aligned along the first `axes` axes. */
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
    const side = _alignment(setting);
    return side === Align.MIN ? -low : side === Align.MAX ? -high : -(low + high) / 2;
  });
  return new Vector(offsets);
}

/** Refuses what is no alignment of one axis. */
export function _alignment(setting: unknown): Align {
  const known = Object.values(Align).find((align) => align === setting);
  if (known) return known;
  const given = typeof setting === 'string' ? `"${setting}"` : `a ${_typeName(setting)}`;
  throw new TypeError(
    `align takes "min", "center", "max" or null, or one of them for each axis, not ${given}`,
  );
}
