// What the controller's $-settings say of the machine.

export const grblAxes = ['x', 'y', 'z'] as const;
export type GrblAxis = (typeof grblAxes)[number];

export type Position = { readonly [axis in GrblAxis]: number };
export type Travel = {
  readonly [axis in GrblAxis]: { readonly min: number; readonly max: number };
};
type Settings = ReadonlyMap<number, number>;

export const origin: Position = { x: 0, y: 0, z: 0 };

export const positionOf = (of: (axis: GrblAxis) => number): Position => ({
  x: of('x'),
  y: of('y'),
  z: of('z'),
});

export const grblWorkOffsets = ['G54', 'G55', 'G56', 'G57', 'G58', 'G59'] as const;
export type GrblWorkOffset = (typeof grblWorkOffsets)[number];
export const isWorkOffset = (word: string): word is GrblWorkOffset =>
  (grblWorkOffsets as readonly string[]).includes(word);

export const MILLIMETRES_PER_INCH = 25.4;

export const isHomingOn = (settings: Settings) => ((settings.get(22) ?? 0) & 1) === 1;

/** From the controller's report units to millimetres. */
export const reportScale = (settings: Settings) =>
  settings.get(13) === 1 ? MILLIMETRES_PER_INCH : 1;

/**
 * In machine coordinates. An axis that homes to its lower end begins there with 0, or counts up to 0: that
 * depends on how the firmware was built, so `home`, the position after homing, tells.
 */
export function grblTravel(settings: Settings, home?: Position): Travel | undefined {
  const towardsLowerEnd = settings.get(23) ?? 0;
  const lengths = grblAxes.map((_, index) => settings.get(130 + index));
  if (lengths.some((length) => length === undefined)) return undefined;
  const range = (index: number) => {
    const length = lengths[index]!;
    const countsUpToZero = (home?.[grblAxes[index]!] ?? 0) < -length / 2;
    return (towardsLowerEnd >> index) & 1 && !countsUpToZero
      ? { min: 0, max: length }
      : { min: -length, max: 0 };
  };
  return { x: range(0), y: range(1), z: range(2) };
}
