import { convert, createQuantity, parseInput } from '@zorlen/units';

const { locale } = new Intl.NumberFormat().resolvedOptions();
/** Some languages have digits of their own, which can't be typed everywhere. */
const ownLocale = new Intl.Locale(locale, { numberingSystem: 'latn' }).toString();
const numbers = new Intl.NumberFormat(ownLocale, {
  useGrouping: false,
  maximumSignificantDigits: 10, // a micrometre of a kilometre, but no errors of conversions
});

/**
 * Writes a number as people do where this one lives. In another unit than its own, a length is told to a hundredth of a
 * millimetre.
 */
export function showNumber(value: number, { unit, inputUnit = unit }: ShownUnits = {}): string {
  if (unit === undefined || inputUnit === undefined || unit === inputUnit)
    return numbers.format(value);
  const converted = convertNumber({ value, unit }, inputUnit);
  const precision = convertNumber({ value: 0.01, unit: 'mm' }, inputUnit);
  if (converted === undefined || precision === undefined) return numbers.format(value);
  return numbers.format(nearestMultiple(converted, 10 ** Math.round(Math.log10(precision))));
}

interface ShownUnits {
  /** That of the number. */
  readonly unit?: string | undefined;
  /** That in which it is written. */
  readonly inputUnit?: string | undefined;
}

/** Writes a unit as people do. */
export function showUnit(code: string): string {
  return Object.keys(codes).find((written) => codes[written] === code) ?? code;
}

export interface TypedNumber {
  readonly value: number;
  readonly unit: string;
}

/** Reads "25", "2.5 cm" or "2 1/2 in", or gives nothing. A bare number is in the expected unit. */
export function readNumber(
  text: string,
  expectedUnit: string,
  typedLocale = ownLocale,
): TypedNumber | undefined {
  const typed = withoutMixedNumber(text).replace(
    /[^\d\s.,/]+\s*$/,
    (written) => codes[written.trim()] ?? written,
  );
  // A single point is that of a decimal, as in code, also where "0.125" could be read as 125. A single comma is one
  // wherever it doesn't set off three digits.
  const inCode = typed.replace(/^([^.,]*),(?!\d{3}(?!\d))([^.,]*)$/, '$1.$2');
  const isAsInCode = /^[^.,]*\.[^.,]*$/.test(inCode);
  for (const locale of isAsInCode ? ['en'] : [typedLocale, 'en']) {
    const read = parseInput({ text: inCode, expectedUnit, locale });
    if (read.status !== 'success') continue;
    const { quantity, consumedUnit } = read.value;
    return { value: Number(quantity.value), unit: consumedUnit };
  }
  return undefined;
}

/** The number in another unit, or nothing where that one is for something else. */
export function convertNumber({ value, unit }: TypedNumber, to: string): number | undefined {
  const quantity = createQuantity({ value, unit });
  if (quantity.status !== 'success') return undefined;
  const converted = convert({ quantity: quantity.value, to });
  return converted.status === 'success' ? Number(converted.value.value) : undefined;
}

export function nearestMultiple(value: number, step: number): number {
  const multiple = Math.round(value / step) * step;
  return Number(multiple.toFixed(12)); // 3 * 0.1 is 0.30000000000000004
}

/** "2 1/2 in" is read as "2.5 in". */
function withoutMixedNumber(text: string): string {
  return text.replace(
    /^\s*([+-]?)(\d+)[\s-]+(\d+)\/([1-9]\d*)/,
    (_, sign: string, whole, part, of) => sign + String(Number(whole) + Number(part) / Number(of)),
  );
}

/** Units as people write them, where their codes are others. The first one of several is shown. */
const codes: Readonly<Record<string, string>> = {
  in: '[in_i]',
  inch: '[in_i]',
  '"': '[in_i]',
  '″': '[in_i]',
  ft: '[ft_i]',
  '°': 'deg',
  '°C': 'Cel',
  µm: 'um',
  μm: 'um',
};
