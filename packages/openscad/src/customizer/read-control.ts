import type { ParameterValue } from './read-customizer.ts';

/** How a person sets a parameter. */
export interface Control {
  readonly kind: 'dropdown' | 'slider' | 'checkbox' | 'text' | 'number' | 'vector';
  readonly options?: readonly ControlOption[];
  /** How many numbers a vector has. */
  readonly length?: number;
  readonly maxLength?: number;
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

export interface ControlOption {
  readonly value: number | string;
  readonly label: string;
}

/**
 * Reads the comment behind a parameter: "[1:10]" and "[0:0.5:10]" are limits, "[10]" a limit above 0, "[a, b]" and
 * "[1:Small, 2:Large]" choices, and "8" the longest text or the step of a number.
 */
export function readControl(comment: string, value: ParameterValue): Control {
  if (typeof value === 'boolean') return { kind: 'checkbox' };
  // Labels may have units in brackets, but "[1:10] // [cm]" is no list.
  const [, inner] = /^\s*\[((?:[^[\]]|\[[^[\]]*\])*)\]\s*$/.exec(comment) ?? [];
  const limits =
    inner === undefined || typeof value === 'string' ? undefined : readLimits(inner, value);
  if (typeof value === 'object') return { kind: 'vector', length: value.length, ...limits };
  if (limits) return { kind: 'slider', ...limits };
  // Numbers between colons are limits, even where one is missing, and no choices.
  if (inner?.split(':').some((part) => Number.isNaN(Number(part)))) {
    const options = readOptions(inner, typeof value === 'number');
    if (options) return { kind: 'dropdown', options };
  }
  const plain = /^\s*\d*\.?\d+\s*$/.test(comment) ? Number(comment) : 0;
  if (typeof value === 'string') {
    return { kind: 'text', ...(plain > 0 && { maxLength: Math.trunc(plain) }) };
  }
  return { kind: 'number', ...stepFrom(plain, 0, value) };
}

function readLimits(
  inner: string,
  value: number | readonly number[],
): Pick<Control, 'min' | 'max' | 'step'> | undefined {
  const parts = inner.split(':').map((part) => (part.trim() === '' ? Number.NaN : Number(part)));
  if (parts.length === 1 && parts[0]! > 0 && Number(value) >= 0) parts.unshift(0);
  if (parts.length < 2 || parts.length > 3 || parts.some(Number.isNaN)) return undefined;
  const min = parts[0]!;
  const max = parts.at(-1)!;
  return { min, max, ...stepFrom(parts.length === 3 ? parts[1]! : 0, min, ...[value].flat()) };
}

/** Steps count from the lower limit, but those who check values count from 0: only where both agree is there a step. */
function stepFrom(step: number, ...values: readonly number[]): { step?: number } {
  const isCommon = values.every((value) => {
    const steps = value / step;
    return Math.abs(steps - Math.round(steps)) < 1e-9;
  });
  return step > 0 && isCommon ? { step } : {};
}

/** A value and its label. Commas and colons divide them, except in quotes around a whole value or label. */
const option =
  /(?<=^|,)(\s*"(?:\\.|[^"\\])*"\s*(?=[:,]|$)|[^:,]*)(?::(\s*"(?:\\.|[^"\\])*"\s*(?=,|$)|[^,]*))?/g;

function readOptions(inner: string, isNumber: boolean): ControlOption[] | undefined {
  const options = [...inner.matchAll(option)].map(([, value = '', label = value]) => {
    const text = unquote(value);
    return { value: isNumber ? Number(text || Number.NaN) : text, label: unquote(label) };
  });
  return options.some(({ value }) => Number.isNaN(value)) ? undefined : options;
}

function unquote(text: string): string {
  const [, quoted] = /^"(.*)"$/.exec(text.trim()) ?? [];
  return quoted?.replaceAll(/\\(["\\])/g, '$1') ?? text.trim();
}
