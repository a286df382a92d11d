import { quotedText } from '@zorlen/core/quoted-text';
import { _digitsRoundedUp, _exponentText, _generalText } from './numbers.ts';

/*
 * How messages write values.
 */

export { quotedText as _repr };

/** A number with at most so many significant digits: "12.5", "1e+06". */
export function _formatG(value: number, precision = 6): string {
  return _generalText(value, precision, _digitsRoundedUp);
}

/** A number with an exponent, for errors and gaps: "1.2e-07". */
export function _formatE(value: number, decimals: number): string {
  return _exponentText(value, decimals);
}

/** A point: "(1, 2.5, 0)". */
export function _fmtPoint(point: Iterable<number>): string {
  return `(${Array.from(point, (coordinate) => _formatG(coordinate)).join(', ')})`;
}

/** What a value is: the name of its class, such as "Part", or a plain word. It stands after "a". */
export function _typeName(value: unknown): string {
  if (value === null || value === undefined) return 'missing value';
  if (typeof value !== 'object') return typeof value;
  const { name } = (value.constructor as { readonly name?: string } | undefined) ?? {};
  if (Array.isArray(value)) return name === 'ShapeList' ? name : 'list';
  return !name || name === 'Object' ? 'record' : name;
}

/** What a value is, to stand after "got": "null", the name of its class, or "string". */
export function _kindOf(value: unknown): string {
  if (value === null) return 'null';
  return typeof value === 'object' ? (value.constructor?.name ?? 'Object') : typeof value;
}

/** Any value, for messages that refuse it. */
export function _reprValue(value: unknown): string {
  if (typeof value === 'string') return quotedText(value);
  if (typeof value === 'number') return _formatG(value);
  if (Array.isArray(value)) return `[${value.map(_reprValue).join(', ')}]`;
  if (value === null || typeof value !== 'object') return String(value);
  return `a ${_typeName(value)}`;
}
