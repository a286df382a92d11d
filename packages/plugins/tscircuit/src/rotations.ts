import type { PlainRecord } from '@zorlen/core';

const rotation = /^\s*([+-]?(?:\d+\.?\d*|\.\d+))\s*(?:deg|(rad))?\s*(?:ccw|(cw))?\s*$/;

/** The compiler turns parts by the number alone: "1.57rad" would be 1.57°, and "90deg cw" a turn to the left. */
export function readableRotation({ pcbRotation }: PlainRecord): PlainRecord {
  const [, number, radians, clockwise] = rotation.exec(String(pcbRotation)) ?? [];
  if (!radians && !clockwise) return {};
  // What was meant as a quarter turn has to be one: holes and pads are placed otherwise by any other angle.
  const degrees = radians ? Number(((Number(number) * 180) / Math.PI).toFixed(2)) : Number(number);
  return { pcbRotation: clockwise ? -degrees : degrees };
}
