import type { Quantity, QuantityRefusal, QuantityResult } from '@zorlen/types';
import { convert, expressIn } from './conversion.ts';
import { sameDimension } from './dimensions.ts';
import { knownCompatibleKind } from './kinds.ts';
import { validateExecutableQuantity, type ExecutableQuantity } from './quantity.ts';
import { invalid, success } from './results.ts';

export interface Alignment {
  /** The kind that both operands share. */
  readonly kind: string;
  /** The right operand in the left one's unit. */
  readonly right: ExecutableQuantity;
}

/**
 * Brings two quantities into one unit, if they can be compared or added. "point-difference" asks for
 * a point on the left and a difference on the right.
 */
export function align(
  left: Quantity,
  right: Quantity,
  spaces: 'same' | 'point-difference' = 'same',
): QuantityResult<Alignment> {
  const leftOperand = validateExecutableQuantity(left);
  if (leftOperand.status !== 'success') return leftOperand;
  const rightOperand = validateExecutableQuantity(right);
  if (rightOperand.status !== 'success') return rightOperand;
  const conflict = spaceConflict(leftOperand.value, rightOperand.value, spaces);
  if (conflict) return conflict;
  const kind = knownCompatibleKind(left, right);
  if (kind.status !== 'success') return kind;
  const converted = inUnitOf(leftOperand.value, rightOperand.value);
  if (converted.status !== 'success') return converted;
  const executable = validateExecutableQuantity(converted.value);
  if (executable.status !== 'success') return executable;
  return success({ kind: kind.value, right: executable.value });
}

function spaceConflict(
  left: Quantity,
  right: Quantity,
  spaces: 'same' | 'point-difference',
): QuantityRefusal | undefined {
  if (!sameDimension(left.unit.dimension, right.unit.dimension)) {
    return invalid('DIMENSION_MISMATCH', 'Quantities have incompatible dimensions.');
  }
  const fits =
    spaces === 'same'
      ? left.space === right.space
      : left.space === 'point' && right.space === 'difference';
  if (!fits) {
    return invalid('SPACE_MISMATCH', 'Quantities use incompatible mathematical spaces.');
  }
  if (left.space === 'point' && right.space === 'point' && left.reference !== right.reference) {
    return invalid('SPACE_MISMATCH', 'Point references differ.');
  }
  return undefined;
}

function inUnitOf(left: Quantity, right: ExecutableQuantity): QuantityResult<Quantity> {
  // No code leads to a derived unit, so the conversion goes by its scale alone.
  if (left.unit.classification === 'derived') return expressIn(left.unit, right);
  return convert({ quantity: { ...right, representation: 'binary64' }, to: left.unit.code });
}
