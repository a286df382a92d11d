// A printer is an outside device: whatever it sends is taken only in the kind and size that is expected.

import { isPlainRecord } from '@zorlen/core';

export type Members = Readonly<Record<string, unknown>>;

/** A full report has some 10 KB. */
const maximumMessageBytes = 1024 * 1024;
const decimal = /^-?(?:\d+(?:\.\d+)?|\.\d+)$/;
const decoder = new TextDecoder('utf-8', { fatal: true });

/** Printers write many numbers as text. */
export function finite({
  value,
  minimum,
  maximum,
}: {
  readonly value: unknown;
  readonly minimum: number;
  readonly maximum: number;
}): number | undefined {
  const number = typeof value === 'string' && decimal.test(value) ? Number(value) : value;
  const isWithin =
    typeof number === 'number' && Number.isFinite(number) && number >= minimum && number <= maximum;
  return isWithin ? number : undefined;
}

/** A text that says something. */
export function text(value: unknown, maximum: number): string | undefined {
  const isText = typeof value === 'string' && value !== '' && value.length <= maximum;
  return isText && value.isWellFormed() ? value : undefined;
}

/** The first entries of a list; none of anything else. */
export const list = (value: unknown, maximum: number): readonly unknown[] =>
  Array.isArray(value) ? value.slice(0, maximum) : [];

export const record = (value: unknown): Members | undefined =>
  isPlainRecord(value) ? value : undefined;

export function integer(value: unknown, maximum: number): number | undefined {
  const number = finite({ value, minimum: 0, maximum });
  return Number.isInteger(number) ? number : undefined;
}

/** A number that stands for a diagnosis: 32 bits without a sign. */
export const diagnosticWord = (value: unknown) => integer(value, 0xffff_ffff);

export function parseMessage(bytes: Uint8Array): Members | undefined {
  if (bytes.length > maximumMessageBytes) return undefined;
  try {
    return record(JSON.parse(decoder.decode(bytes)));
  } catch {
    return undefined;
  }
}
