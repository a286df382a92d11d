import type { Quantity, QuantityRefusal, QuantityResult, QuantitySpace } from '@zorlen/types';
import { createQuantity } from './quantity.ts';
import { invalid, refusal, success, unsupported } from './results.ts';

/**
 * Stored texts are written with "." as the decimal separator, so they are never read in the person's
 * own locale: in German "1.500 mm" would be one and a half metres.
 */
const STORED_TEXT_LOCALE = 'en-US';

export interface QuantityInput {
  readonly text: string;
  /** The unit that the person selected for the input; a bare number is read in it. */
  readonly inputUnit?: string | undefined;
  /** The field's unit, for a bare number without a selected one. */
  readonly expectedUnit?: string | undefined;
  readonly kind?: string | undefined;
  readonly space?: QuantitySpace | undefined;
  readonly reference?: string | undefined;
  /** The locale whose separators the number has; without one, the text is read as a stored one. */
  readonly locale?: string | undefined;
}

export interface ParsedInput {
  readonly quantity: Quantity;
  /** The UCUM code that the number was read in. */
  readonly consumedUnit: string;
  readonly representation: NumberForm;
  readonly sourceText: string;
}

type NumberForm = 'decimal' | 'scientific';

interface ParsedNumber {
  readonly value: number;
  readonly representation: NumberForm;
}

/** Writes a number in its unit as text that `parseInput` reads back to the same number and unit. */
export function formatStoredQuantity(value: number, unit: string): string {
  return `${JSON.stringify(value)} ${isSecondNumber(unit) ? `(${unit})` : unit}`;
}

// Group separators that could also begin a unit, or stand before it, need a digit after them. Some
// languages have invisible marks of direction around a sign.
const numberAtStart =
  /^[\s\p{Cf}]*([+\-−]?(?:[\d.,]|['’٫٬\u00a0\u202f](?=\d))*(?:e[+-]?\d+)?)(?:\/(\d+))?\s*/iu;

/** Reads a number, or a fraction such as "1/2", with the unit that may follow it. */
export function parseInput(request: QuantityInput): QuantityResult<ParsedInput> {
  const [matched = '', numeral = '', denominator] = numberAtStart.exec(request.text) ?? [];
  const number = parseNumber(numeral, request.locale ?? STORED_TEXT_LOCALE);
  if (number.status !== 'success') return number;
  const { value, representation } = number.value;
  const quotient =
    denominator === undefined ? success(value) : parseFraction(String(value), denominator);
  if (quotient.status !== 'success') return quotient;
  const writtenUnit = request.text.slice(matched.length).trimEnd();
  if (isSecondNumber(writtenUnit)) {
    const twoNumbers = invalid('UNIT_INVALID', 'The text holds two numbers.');
    return withSpan(twoNumbers, matched.length, request.text.length);
  }
  return writtenUnit === ''
    ? finish(request, quotient.value, request.inputUnit ?? request.expectedUnit, representation, 0)
    : finish(request, quotient.value, writtenUnit, representation, matched.length);
}

/**
 * A factor such as "234" is a unit to UCUM. Whoever types "1 234" or "1 1/2" means one number, though, and
 * must not get 234 or a half.
 */
function isSecondNumber(unit: string): boolean {
  return /^\d+(?:[./]\d+)*$/.test(unit) && unit !== '1';
}

/** Reads a number as it is written in the locale, and nothing around it. */
export function parseNumber(written: string, locale: string): QuantityResult<ParsedNumber> {
  const text = written.replace(/^−/, '-'); // the sign that many languages print
  const separators = localeSeparators(locale);
  if (separators.status !== 'success') return separators;
  const { decimal, group } = separators.value;
  const [mantissa = ''] = text.split(/e/i, 1);
  if (mantissa.includes(group) && !isGroupedInThrees(mantissa, separators.value)) {
    return invalid('REPRESENTATION_UNSUPPORTED', 'Locale grouping is malformed or ambiguous.');
  }
  if (mantissa.split(decimal).length > 2) {
    return invalid('REPRESENTATION_UNSUPPORTED', 'Locale decimal separator is repeated.');
  }
  const normalized = text.replaceAll(group, '').replace(decimal, '.');
  if (!/^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i.test(normalized)) {
    return invalid('UNIT_INVALID', 'Malformed numeric value.');
  }
  const value = Number(normalized);
  if (!Number.isFinite(value)) {
    return invalid('NUMERIC_OVERFLOW', 'Numeric value is outside finite binary64.');
  }
  if (value === 0 && /[1-9]/.test(mantissa)) {
    return unsupported('NUMERIC_UNDERFLOW', 'Numeric value underflows finite binary64.');
  }
  return success({ value, representation: /e/i.test(normalized) ? 'scientific' : 'decimal' });
}

interface Separators {
  readonly decimal: string;
  readonly group: string;
}

// Asking the platform takes longer than all the rest of reading a number.
const separatorsByLocale = new Map<string, Separators>();

export function localeSeparators(locale: string): QuantityResult<Separators> {
  const known = separatorsByLocale.get(locale);
  if (known) return success(known);
  try {
    const parts = new Intl.NumberFormat(locale).formatToParts(12345.6);
    const textOf = (type: string) => parts.find((part) => part.type === type)?.value;
    const separators = { decimal: textOf('decimal') ?? '.', group: textOf('group') ?? ',' };
    separatorsByLocale.set(locale, separators);
    return success(separators);
  } catch {
    return invalid(
      'REPRESENTATION_UNSUPPORTED',
      `Locale "${locale}" is not supported by the platform's number formatting.`,
    );
  }
}

function isGroupedInThrees(mantissa: string, { decimal, group }: Separators): boolean {
  const groups = `(?:${RegExp.escape(group)}\\d{3})+`;
  const fraction = `(?:${RegExp.escape(decimal)}\\d+)?`;
  return new RegExp(`^[+-]?\\d{1,3}${groups}${fraction}$`).test(mantissa);
}

export function parseFraction(numerator: string, denominator: string): QuantityResult<number> {
  const [dividend, divisor] = [Number(numerator), Number(denominator)];
  if (!Number.isFinite(dividend) || !Number.isFinite(divisor)) {
    return unsupported('NUMERIC_OVERFLOW', 'Fraction component is outside finite binary64.');
  }
  if (divisor === 0) {
    return invalid('CONSTRAINT_VIOLATION', 'Fraction denominator cannot be zero.');
  }
  const quotient = dividend / divisor;
  if (!Number.isFinite(quotient)) {
    return unsupported('NUMERIC_OVERFLOW', 'Fraction result is outside finite binary64.');
  }
  if (quotient === 0 && dividend !== 0) {
    return unsupported('NUMERIC_UNDERFLOW', 'Fraction result underflows finite binary64.');
  }
  return success(quotient);
}

/** Makes the quantity once the number and its unit are known; `unitStart` is for the diagnostics. */
function finish(
  request: QuantityInput,
  value: number,
  unit: string | undefined,
  representation: NumberForm,
  unitStart: number,
): QuantityResult<ParsedInput> {
  const { text, kind, space, reference } = request;
  if (unit === undefined) {
    const noUnit = refusal(
      'indeterminate',
      'SEMANTICS_UNRESOLVED',
      'Bare input requires an expected or selected input unit.',
    );
    return withSpan(noUnit, 0, text.length);
  }
  const quantity = createQuantity({ value, unit, kind, space, reference });
  if (quantity.status !== 'success') return withSpan(quantity, unitStart, text.length);
  return success({
    quantity: quantity.value,
    consumedUnit: unit,
    representation,
    sourceText: text,
  });
}

function withSpan(refused: QuantityRefusal, start: number, end: number): QuantityRefusal {
  return { ...refused, diagnostic: { ...refused.diagnostic, span: { start, end } } };
}
