import { getOwn } from '@zorlen/core';

/** By the engine's name of a length unit, how many of them make a millimetre. */
const unitPerMm: Readonly<Record<string, number>> = {
  mm: 1,
  cm: 0.1,
  m: 0.001,
  in: 1 / 25.4,
  ft: 1 / 304.8,
  yd: 1 / 914.4,
};

/** 1 for a unit that nobody knows. */
export function perMillimetre(unit: string | null | undefined): number {
  return getOwn(unitPerMm, unit ?? 'mm') ?? 1;
}
