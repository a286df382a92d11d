import { convert, createQuantity } from '@zorlen/units';

const scales = new Map<string, number>();

/** What a value in one unit (a UCUM code) is multiplied by to express it in the other. */
export function unitScale(from: string, to: string): number {
  const key = `${from}>${to}`;
  const known = scales.get(key);
  if (known !== undefined) return known;
  const one = createQuantity({ value: 1, unit: from, space: 'linear' });
  const converted = one.status === 'success' ? convert({ quantity: one.value, to }) : one;
  if (converted.status !== 'success' || typeof converted.value.value !== 'number') {
    throw new Error(`@zorlen/kinematics: cannot convert ${from} to ${to}.`);
  }
  scales.set(key, converted.value.value);
  return converted.value.value;
}
