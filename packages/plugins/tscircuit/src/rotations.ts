import type { PlainRecord } from '@zorlen/core';

const rotation = /^\s*([+-]?(?:\d+\.?\d*|\.\d+))\s*(deg|rad)?\s*(ccw|cw)?\s*$/;

/** The compiler turns parts by the number alone: "1.57rad" would be 1.57°, and "90deg cw" a turn to the left. */
export function readableRotation({ pcbRotation }: PlainRecord): PlainRecord {
  const [, number, unit, direction] = rotation.exec(String(pcbRotation)) ?? [];
  if (!unit && !direction) return {};
  const degrees = Number(number) * (unit === 'rad' ? 180 / Math.PI : 1);
  // What was meant as a quarter turn has to be one: holes and pads are placed otherwise by any other angle.
  const rounded = Number(degrees.toFixed(2));
  return { pcbRotation: direction === 'cw' ? -rounded : rounded };
}
