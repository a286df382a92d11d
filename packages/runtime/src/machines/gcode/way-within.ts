/** Millimetres. Controllers report rounded places, and refuse a move or even halt when it leaves the travel. */
const ROUNDING = 0.002;

/** How much of a way along an axis, signed, ends within its travel: nothing once the axis is at its end. */
export function wayWithin(
  { min, max }: { readonly min: number; readonly max: number },
  from: number,
  way: number,
): number {
  const room = (way > 0 ? max - from : from - min) - ROUNDING;
  if (room < ROUNDING) return 0;
  return Math.sign(way) * Math.min(Math.abs(way), room);
}
