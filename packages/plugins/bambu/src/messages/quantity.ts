/*
 * Makes quantities with a unit from plain numbers, and throws `BambuProtocolError` when the units
 * library doesn't accept one.
 */
import type { Quantity } from '@zorlen/types';
import { createQuantity, quantityKinds, type QuantityRequest } from '@zorlen/units';
import { BambuProtocolError } from './error.ts';

export function bambuQuantity(request: QuantityRequest): Quantity & { readonly value: number } {
  // `semanticMode` comes after the spread, so a request can't override it.
  const made = createQuantity({ ...request, semanticMode: 'declared-only' });
  // The check for a number is what makes the cast below true.
  if (made.status !== 'success' || typeof made.value.value !== 'number') {
    throw new BambuProtocolError('BAMBU_INVALID_PHYSICAL_QUANTITY');
  }
  return made.value as Quantity & { readonly value: number };
}

export const celsius = (value: number) =>
  bambuQuantity({ value, unit: 'Cel', kind: quantityKinds.temperature, space: 'point' });

export const diameter = (value: number) =>
  bambuQuantity({ value, unit: 'mm', kind: quantityKinds.diameter, space: 'linear' });
