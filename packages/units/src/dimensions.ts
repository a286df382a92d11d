import type { ProviderDimension, SiDimension } from '@zorlen/types';

const baseQuantities = [
  'length',
  'mass',
  'time',
  'electricCurrent',
  'temperature',
  'amountOfSubstance',
  'luminousIntensity',
] as const satisfies readonly (keyof SiDimension)[];

/**
 * UCUM counts charge where SI counts current, and SI has no dimension for angles: a radian is a ratio
 * of two lengths.
 */
export function toSiDimension(dimension: ProviderDimension): SiDimension {
  return siDimension((name) => {
    if (name === 'electricCurrent') return dimension.charge;
    if (name === 'time') return dimension.time + dimension.charge;
    return dimension[name];
  });
}

export function siDimension(exponentOf: (name: keyof SiDimension) => number): SiDimension {
  const exponents = baseQuantities.map((name) => [name, exponentOf(name)]);
  return Object.freeze(Object.fromEntries(exponents) as SiDimension);
}

export function sameDimension(left: SiDimension, right: SiDimension): boolean {
  return baseQuantities.every((name) => left[name] === right[name]);
}
