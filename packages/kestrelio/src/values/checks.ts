import { _reprValue } from './text.ts';

/** Refuses named numbers that are none, or have no end. */
export function _finite(what: string, numbers: Readonly<Record<string, unknown>>): void {
  for (const [name, value] of Object.entries(numbers)) {
    if (Number.isFinite(value)) continue;
    const Refusal = typeof value === 'number' ? RangeError : TypeError;
    throw new Refusal(`${what}: ${name} must be a finite number, got ${_reprValue(value)}`);
  }
}

/** Whether a size can be built. Models hand in anything, so that a text or NaN is none either. */
export function _isPositive(size: unknown): boolean {
  return Number.isFinite(size) && (size as number) > 0;
}

/** Whether a value holds others to go through. A text doesn't, though points and lists of shapes do. */
export function _isIterable(value: unknown): value is Iterable<unknown> {
  return typeof value === 'object' && value !== null && Symbol.iterator in value;
}
