// What the controller's $-settings say of the machine.

import {
  linearAxes,
  MILLIMETRES_PER_INCH,
  type Position,
  type Travel,
} from '@zorlen/runtime/machines/gcode';

type Settings = ReadonlyMap<number, number>;

export const isHomingOn = (settings: Settings) => ((settings.get(22) ?? 0) & 1) === 1;

/** The factor from the controller's report units to millimetres. */
export const reportScale = (settings: Settings) =>
  settings.get(13) === 1 ? MILLIMETRES_PER_INCH : 1;

/**
 * How far the axes reach, in machine coordinates. An axis that homes to its lower end begins there with 0, or counts up
 * to 0: that depends on how the firmware was built, so `home`, the position after homing, tells.
 */
export function grblTravel(settings: Settings, home?: Position): Travel | undefined {
  const towardsLowerEnd = settings.get(23) ?? 0;
  const lengths = linearAxes.map((_, index) => settings.get(130 + index));
  if (lengths.some((length) => length === undefined)) return undefined;
  const range = (index: number) => {
    const length = lengths[index]!;
    const countsUpToZero = (home?.[linearAxes[index]!] ?? 0) < -length / 2;
    return (towardsLowerEnd >> index) & 1 && !countsUpToZero
      ? { min: 0, max: length }
      : { min: -length, max: 0 };
  };
  return { x: range(0), y: range(1), z: range(2) };
}
