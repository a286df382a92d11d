/*
 * Converts a quantity to another unit of the same dimension, refusing bad input with a result
 * instead of throwing. The request passes through a fixed chain: the quantity is validated, the
 * target unit admitted and the dimensions compared before any arithmetic. Amounts and differences
 * are then multiplied by a ratio of scales, while points go to the provider by unit code.
 */
import { isPlainRecord } from '@zorlen/core';
import type { NumericProvenance, Quantity, QuantityResult } from '@zorlen/types';
import { sameDimension } from './dimensions.ts';
import { checkedNumber, checkedScale, withoutRoundingNoise } from './numbers.ts';
import { convertWithProvider } from './provider.ts';
import {
  checkedQuantity,
  validateExecutableQuantity,
  type ExecutableQuantity,
} from './quantity.ts';
import { invalid, success } from './results.ts';
import { admitUnit } from './units.ts';

/** Where the scales of units come from. */
export const numericSource = 'ucum';

export interface ConversionRequest {
  readonly quantity: Quantity;
  /** A UCUM code. */
  readonly to: string;
}

export function convert(request: ConversionRequest): QuantityResult<Quantity> {
  if (!isPlainRecord(request)) {
    return invalid('METADATA_CONFLICT', 'Conversion request must be an object.');
  }
  const source = validateExecutableQuantity(request.quantity);
  if (source.status !== 'success') return source;
  if (typeof request.to !== 'string') {
    return invalid('UNIT_INVALID', 'Target unit must be a string.');
  }
  const target = admitUnit(request.to);
  if (target.status !== 'success') return target;
  if (!sameDimension(source.value.unit.dimension, target.value.dimension)) {
    return invalid('DIMENSION_MISMATCH', 'Units have incompatible dimensions.');
  }
  // An equal code returns the validated source as it is, so no new provenance is attached.
  if (source.value.unit.code === target.value.code) return source;
  return expressIn(target.value, source.value);
}

/** Gives the quantity in another unit of its dimension. */
export function expressIn(
  unit: Quantity['unit'],
  quantity: ExecutableQuantity,
): QuantityResult<Quantity> {
  const isPoint = quantity.space === 'point';
  if (quantity.space === 'linear' && (hasOffset(unit) || hasOffset(quantity.unit))) {
    return invalid(
      'SPACE_MISMATCH',
      'An amount has no meaning on a scale with an offset. Convert a point or a difference.',
    );
  }
  // From cm to mm this is 0.01 / 0.001 = 10, so 2 cm becomes 20 mm. For a point the factor is only
  // checked and recorded in the provenance; the provider computes the value.
  const factor = checkedScale(quantity.unit.scale / unit.scale);
  if (factor.status !== 'success') return factor;
  const converted = isPoint
    ? convertWithProvider(quantity.unit.code, quantity.value, unit.code)
    : success(withoutRoundingNoise(quantity.value * factor.value));
  if (converted.status !== 'success') return converted;
  // A point may rightly land on 0, as 273.15 K does in Celsius. For anything else, a nonzero value
  // that becomes 0 has underflowed.
  const vanishes = !isPoint && quantity.value !== 0;
  const value = checkedNumber(converted.value, quantity.representation, vanishes);
  if (value.status !== 'success') return value;
  const numericProvenance: NumericProvenance = {
    source: numericSource,
    factor: factor.value,
    behavior: 'binary64-rounded',
  };
  return checkedQuantity({ ...quantity, value: value.value, numericProvenance }, unit);
}

function hasOffset(unit: Quantity['unit']): boolean {
  return unit.classification === 'affine-point';
}
