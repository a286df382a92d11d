import type { Travel } from '@zorlen/runtime/machines/gcode';
/** The $-settings that a LongMill comes with. */
export const settingsOf = (options: {
  readonly statusMask: number;
  readonly homingSwitches: boolean;
}): Map<number, number> =>
  new Map([
    [10, options.statusMask],
    [11, 0.01], // junction deviation
    [12, 0.002], // arc tolerance
    [13, 0], // reports in millimetres
    [20, 0], // soft limits
    [21, 0], // hard limits
    [22, options.homingSwitches ? 1 : 0],
    [23, 3], // x and y home towards their lower end, z to its upper one
    [30, 30_000], // highest and lowest speed of the router
    [31, 0],
    [110, 4000],
    [111, 4000],
    [112, 3000],
    [130, 792],
    [131, 845],
    [132, 114],
  ]);

/** How far the machine itself can go, from its home; whatever the settings say. */
export const longMillTravel: Travel = {
  x: { min: 0, max: 792 },
  y: { min: 0, max: 845 },
  z: { min: -114, max: 0 },
};
