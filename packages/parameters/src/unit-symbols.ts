// The unit symbols that schemas may use in place of UCUM codes, as SI and its companions print them.

const prefixes = ['', 'p', 'n', 'μ', 'm', 'c', 'd', 'h', 'k', 'M', 'G', 'T'];

/** Symbols that take the prefixes above. */
const scalableUnits = {
  m: 'm',
  g: 'g',
  s: 's',
  A: 'A',
  V: 'V',
  W: 'W',
  Ω: 'Ohm',
  F: 'F',
  H: 'H',
  N: 'N',
  Pa: 'Pa',
  J: 'J',
  Hz: 'Hz',
  L: 'L',
  bar: 'bar',
  K: 'K',
  mol: 'mol',
  rad: 'rad',
};

const furtherUnits = {
  'm^2': 'm2',
  'cm^2': 'cm2',
  'mm^2': 'mm2',
  'm^3': 'm3',
  'cm^3': 'cm3',
  'mm^3': 'mm3',
  'm/s': 'm/s',
  'mm/s': 'mm/s',
  'mm/min': 'mm/min',
  'm/s^2': 'm/s2',
  'mm/s^2': 'mm/s2',
  'g/cm^3': 'g/cm3',
  'kg/m^3': 'kg/m3',
  'N*m': 'N.m',
  'rad/s': 'rad/s',
  '°': 'deg',
  '°C': 'Cel',
  cd: 'cd',
  min: 'min',
  h: 'h',
  d: 'd',
  t: 't',
  '%': '%',
  B: 'By',
  'bit/s': 'bit/s',
  in: '[in_i]',
  ft: '[ft_i]',
  gal: '[gal_us]',
  psi: '[psi]',
};

const codes: ReadonlyMap<string, string> = new Map([
  ...Object.entries(scalableUnits).flatMap(([symbol, code]) =>
    prefixes.map((prefix): [string, string] => [prefix + symbol, prefix.replace('μ', 'u') + code]),
  ),
  ...Object.entries(furtherUnits),
]);

export function ucumCodeOfSymbol(symbol: string): string | undefined {
  return codes.get(symbol);
}
