import { getOwn } from '@zorlen/core';

/** How many of each length unit make a millimetre, by the engine's names. */
const unitPerMm: Readonly<Record<string, number>> = {
  mm: 1,
  cm: 0.1,
  m: 0.001,
  in: 1 / 25.4,
  ft: 1 / 304.8,
  yd: 1 / 914.4,
};

/** How many of the unit make a millimetre; 1 for a unit that nobody knows. */
export function perMillimetre(unit: string | null | undefined): number {
  return getOwn(unitPerMm, unit ?? 'mm') ?? 1;
}
