/** The units that models can name, each with its length in millimetres and its number in drawings. */
export const _UNITS: ReadonlyMap<string, readonly [millimetres: number, code: number]> = new Map([
  ['mm', [1, 4]],
  ['cm', [10, 5]],
  ['m', [1000, 6]],
  ['inch', [25.4, 1]],
  ['in', [25.4, 1]],
  ['ft', [304.8, 2]],
]);

/** The units as messages list them. */
export const _UNIT_NAMES = 'mm, cm, m, inch, in or ft';

/** What drawings can be drawn in, by number. */
export const _INSUNITS_MM: ReadonlyMap<number, number> = new Map([
  [1, 25.4], // inches
  [2, 304.8], // feet
  [3, 1_609_344], // miles
  [4, 1],
  [5, 10],
  [6, 1000],
  [7, 1e6], // kilometres
  [8, 25.4e-6], // microinches
  [9, 0.0254], // mils
  [10, 914.4], // yards
  [11, 1e-7], // ångströms
  [12, 1e-6], // nanometres
  [13, 1e-3], // micrometres
  [14, 100], // decimetres
  [15, 1e4], // decametres
  [16, 1e5], // hectometres
  [17, 1e12], // gigametres
  [18, 149_597_870_700_000], // astronomical units
  [19, 9_460_730_472_580_800_000], // light years
  [20, 3.085677581491367e19], // parsecs
  [21, 1_200_000 / 3937], // feet of the US survey
  [22, 100_000 / 3937], // its inches
  [23, 3_600_000 / 3937], // its yards
  [24, (1_200_000 / 3937) * 5280], // its miles
]);
